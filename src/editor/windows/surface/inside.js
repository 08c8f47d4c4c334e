// The caret stays in the design. Designs are tables, and beside them the engine writes at the edge of the window, in letters
// that nobody chose. Who comes there by a key, or opens a message, goes on in the nearest text; a click below one means a
// new line there.
(editor => {
  const FieldRow = 'tr.field-4a7'; // in which nobody types: where it comes last one goes on below its table
  const selection = () => document.getSelection();
  const says = node => node.nodeType === 3 ? !!node.data.trim() : node.nodeType === 1 && node.getClientRects().length > 0;
  const isDesign = node => node?.nodeType === 1 && (node.localName === 'table' || !!node.querySelector('table'));

  // What stands before and behind the caret in its element.
  function neighbours() {
    let {focusNode: node, focusOffset: offset, isCollapsed} = selection();
    if (!node || !isCollapsed || says(node) && node.nodeType === 3) return null;
    if (node.nodeType !== 1) offset = [...node.parentNode.childNodes].indexOf(node), node = node.parentNode;
    const all = [...node.childNodes], next = all.slice(offset).find(says), previous = all.slice(0, offset).findLast(says);
    return {previous, next};
  }
  const isBeside = () => {
    const {previous, next} = neighbours() || {};
    return !!(previous || next) && (!previous || isDesign(previous)) && (!next || isDesign(next));
  };

  // To the next text in that direction, else to the nearest in the other one.
  editor.goInside = forward => {
    if (!isBeside()) return;
    const here = selection().getRangeAt(0), walk = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT), texts = [];
    while (walk.nextNode()) if (walk.currentNode.data.trim() && editor.isSeen(walk.currentNode)) texts.push(walk.currentNode);
    const before = texts.findLast(text => here.comparePoint(text, 0) < 0), behind = texts.find(text => here.comparePoint(text, 0) > 0);
    const text = (forward ? behind || before : before || behind);
    if (!text || text.parentElement.closest(FieldRow)) return;
    selection().setPosition(text, text === behind ? text.data.search(/\S/) : text.data.trimEnd().length);
    text.parentElement.scrollIntoView({block: 'nearest'});
  };

  let way = null; // of the last key that moves the caret
  document.addEventListener('keydown', ({key, shiftKey}) => {
    if (/^(Arrow|Home|End|Page)/.test(key)) way = shiftKey ? null : {forward: /Down|Right|End/.test(key)};
  }, true);
  for (const type of ['mousedown', 'input']) document.addEventListener(type, () => way = null, true);
  const follow = () => way && editor.goInside(way.forward);
  document.addEventListener('selectionchange', follow);
  document.addEventListener('beforeinput', follow, true); // which may come first
})(globalThis.editor ||= {});
