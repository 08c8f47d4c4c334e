// Writing in links. The engine takes a link away with its last letter, and writes beside it at its ends. But a button is
// nothing without its link, and who writes over the text of a link means another text for it.
(editor => {
  const selection = () => document.getSelection();
  const isClear = color => /^(transparent|rgba\(.*, 0\))$/.test(color);
  const isButton = link => {
    const {display, backgroundColor} = getComputedStyle(link);
    return display !== 'inline' || !isClear(backgroundColor);
  };
  const place = () => selection().isCollapsed ? {node: selection().focusNode, offset: selection().focusOffset} : {};
  const isHere = at => at?.node && at.node === place().node && at.offset === place().offset;
  let written = null; // {node, offset}: where the new text of a link goes on
  let emptied = null; // {link, node, offset}: a button whose last letter has just gone
  const textsOf = link => {
    const walk = document.createTreeWalker(link, NodeFilter.SHOW_TEXT), texts = [];
    for (let n; n = walk.nextNode();) if (n.data.trim()) texts.push(n);
    return texts;
  };
  // The link whose text is chosen, and nothing else.
  function chosenLink() {
    const s = selection();
    if (!s.rangeCount || s.isCollapsed) return null;
    const range = s.getRangeAt(0), chosen = range.toString().trim();
    if (!chosen || range.cloneContents().querySelector('img')) return null;
    return [...document.links].find(link => s.containsNode(link, true) && link.textContent.trim() === chosen) || null;
  }
  // The table that only makes the link a button.
  function boxOf(link) {
    const cell = isButton(link) && link.closest('td,th'), table = cell && cell.closest('table');
    const isAlone = table && cell.textContent.trim() === link.textContent.trim() && table.querySelectorAll('td,th').length === 1;
    return isAlone ? table : null;
  }
  // A button is copied and replaced with its box. The engine would take the bare link.
  function chooseBox() {
    const link = chosenLink(), box = link && boxOf(link);
    if (!box) return;
    const at = [...box.parentNode.childNodes].indexOf(box);
    selection().setBaseAndExtent(box.parentNode, at, box.parentNode, at + 1);
  }
  for (const type of ['copy', 'cut']) document.addEventListener(type, chooseBox, true);
  function writeAt(node, offset, text) {
    if (/\S\u00a0$/.test(node.data.slice(0, offset)) && text !== ' ') node.replaceData(offset - 1, 1, ' ');
    const isEnd = !node.data.slice(offset).trim(); // where a blank has no width
    node.insertData(offset, isEnd ? text.replace(/ $/, '\u00a0') : text);
    const isStart = !node.data.slice(0, offset).trim() && textsOf(editor.blockOf(node))[0] === node;
    if (isStart && text.startsWith(' ')) node.replaceData(offset, 1, '\u00a0');
    selection().setPosition(node, offset + text.length);
    written = place();
  }
  function writeOver(link, text) {
    const [first, ...others] = textsOf(link), from = first.data.search(/\S/);
    first.deleteData(from, others.length ? first.length : first.data.trim().length);
    for (let node of others) {
      while (node.parentNode !== link && !node.parentNode.querySelector('img') && node.parentNode.textContent.trim() === node.textContent.trim())
        node = node.parentNode;
      if (!node.contains(first)) node.remove();
    }
    writeAt(first, from, text);
  }
  // At an end of a link that is written in.
  function writeInLink(text) {
    const {node, offset} = place(), link = node?.nodeType === 3 && node.parentElement.closest('a[href]');
    if (!link || !(isHere(written) || isButton(link))) return false;
    const texts = textsOf(link), isEnd = node === texts.at(-1) && !node.data.slice(offset).trim();
    if (!isEnd && (node !== texts[0] || node.data.slice(0, offset).trim())) return false;
    writeAt(node, offset, text);
    return true;
  }
  function rememberButton(isCut) {
    const link = chosenLink() || (selection().isCollapsed && editor.around('a[href]'));
    const isLast = link && (!selection().isCollapsed || link.textContent.trim().length === 1);
    emptied = isLast && !isCut && isButton(link) ? {link} : null;
    if (emptied) editor.beginStep();
  }
  function emptiedButton() {
    const {link} = emptied || {}, isSame = isHere(emptied) && !link.isConnected;
    emptied = null;
    if (!isSame || !editor.undo()) return null;
    editor.beginStep();
    return link.isConnected && textsOf(link).length ? link : null;
  }
  document.addEventListener('input', event => {
    if (emptied && event.inputType.startsWith('delete')) Object.assign(emptied, place());
  }, true);

  editor.links = {
    isClear, isButton, boxOf, chooseBox, textsOf, place, isHere, chosenLink, writeAt, writeOver, writeInLink, rememberButton, emptiedButton,
    isWritten: () => isHere(written), // the caret stands where the new text of a link goes on
    placeOfText: () => written, goOnAt: at => written = at,
    forgetPlace: () => { if (written && !isHere(written)) written = null; }};
})(globalThis.editor);
