// The page as an editor: what the caret stands in, the commands, and what the program is told. A page without scripts has no
// timers either: whatever has to wait for a pause is asked for by the program.
(editor => {
  const tell = (kind, value) => console.log('\u0001' + JSON.stringify([kind, value === undefined ? null : value, editor.document]));
  const elements = new Map(), numbers = new WeakMap();
  let last = 0, moved = false, pasted = 'Clipboard';
  editor.tell = tell;

  // The program knows elements by numbers, which hold as long as the page is shown.
  const numberOf = element => {
    if (!numbers.has(element)) numbers.set(element, ++last), elements.set(last, new WeakRef(element));
    return numbers.get(element);
  };
  const element = number => elements.get(number)?.deref() || null;
  const describe = e => {
    const values = {};
    for (const {name, value} of e.attributes) values[name] = editor.original(value);
    return {id: numberOf(e), name: e.localName, attributes: values};
  };
  editor.element = element;
  editor.describe = describe;

  // Where the caret is

  const selection = () => document.getSelection();
  const selectedPicture = () => {
    const s = selection();
    if (!s.rangeCount || s.isCollapsed) return null;
    const range = s.getRangeAt(0);
    const pictures = [...range.cloneContents().querySelectorAll('img')];
    if (pictures.length !== 1 || String(s).trim()) return null;
    return [...document.images].find(image => s.containsNode(image, true)) || null;
  };
  const caretElement = () => {
    const s = selection();
    if (editor.pictures.taken()) return editor.pictures.taken();
    if (!s.rangeCount) return document.body;
    const range = s.getRangeAt(0);
    // With a whole element chosen, that is meant and not what it stands in.
    let node = range.startContainer;
    if (node.nodeType === 1 && !range.collapsed && node.childNodes[range.startOffset]) node = node.childNodes[range.startOffset];
    return node.nodeType === 1 ? node : node.parentElement || document.body;
  };
  editor.around = name => caretElement()?.closest(name) || null;

  function fontSize(from) {
    for (let e = from; e && e !== document.body; e = e.parentElement) {
      if (e.style.fontSize || e.style.font) return 0;
      if (e.localName === 'font' && e.getAttribute('size')) {
        const size = e.getAttribute('size').trim(), n = parseInt(size, 10);
        return Math.min(7, Math.max(1, /^[+-]/.test(size) ? 3 + n : n)) || 0;
      }
    }
    return 0;
  }

  // The engine would align the text inside it. It stands at a side by its margins.
  const blockPicture = () => {
    const image = editor.pictures.taken();
    return image && getComputedStyle(image).display === 'block' ? image : null;
  };
  const floats = image => ({left: 1, right: 3})[getComputedStyle(image).float]; // text flows around it
  const sideOf = image => {
    const {marginLeft, marginRight} = image.style;
    return floats(image) || (marginLeft !== 'auto' ? 1 : marginRight === 'auto' ? 2 : 3);
  };
  const isCentred = image => sideOf(image) === 2 && getComputedStyle(image).display === 'block';
  // Outlook doesn't know such margins: what a picture stands alone in puts it there.
  const alignAround = (image, side) => {
    let around = editor.blockOf(image.parentNode);
    if (around === document.body && side) {
      const whole = image.closest('a') || image;
      around = document.createElement('div');
      whole.before(around);
      around.append(whole);
    }
    if (around.textContent.trim() || around === document.body) return;
    if (side) around.setAttribute('align', side);
    else if (around.align === 'center') around.removeAttribute('align');
  };

  editor.state = () => {
    moved = false;
    const s = selection(), at = caretElement();
    if (!at || !at.isConnected) return '';
    const style = getComputedStyle(editor.pictures.taken() || firstChosen()?.parentElement || at), path = [];
    let underline = false;
    for (let e = at; e && e !== document.documentElement; e = e.parentElement) {
      if (path.length < 40) path.push(describe(e));
      const line = e.style.textDecorationLine || e.style.textDecoration;
      underline ||= e.localName === 'u' || e.localName === 'ins' || /underline/.test(line) ||
        (e.localName === 'a' && e.hasAttribute('href') && /underline/.test(getComputedStyle(e).textDecorationLine));
    }
    const first = editor.firstLetter?.(); // of a message that is still empty
    const list = at.closest('ul,ol');
    const table = at.closest('table');
    return JSON.stringify({
      bold: +style.fontWeight >= 600, italic: style.fontStyle !== 'normal', underline,
      numbering: list?.localName === 'ol', bullets: list?.localName === 'ul',
      justify: blockPicture() ? sideOf(blockPicture()) : {center: 2, '-webkit-center': 2, right: 3, end: 3, '-webkit-right': 3, justify: 4}[style.textAlign] || 1,
      font: first?.font || style.fontFamily, size: fontSize(at), px: first?.px || parseFloat(style.fontSize) || 0,
      undo: editor.canUndo(), redo: editor.canRedo(),
      selected: !s.isCollapsed, text: s.isCollapsed ? '' : String(s).slice(0, 1000), picture: !!editor.pictures.taken(),
      table: table ? editor.tableSize(table) : null, cells: s.isCollapsed || !table ? 1 : editor.selectedCells().length,
      path});
  };
  const stateChanged = () => {
    if (!moved) tell('moved');
    moved = true;
  };
  editor.stateChanged = stateChanged;

  // How wide a picture may be at the caret, up to `most`, before it pushes the page apart.
  editor.roomAtCaret = most => {
    const block = caretElement()?.closest('td,th,div,p,li,blockquote,body') || document.body, fixed = [];
    for (let e = block; e && e !== document.body; e = e.parentElement)
      if (e.style.width || e.hasAttribute('width')) fixed.push([e, e.offsetWidth]);
    const probe = document.createElement('div'), widthInside = () => {
      const {paddingLeft, paddingRight} = getComputedStyle(block);
      return block.clientWidth - parseFloat(paddingLeft) - parseFloat(paddingRight);
    };
    const room = widthInside(); // columns share their table anew when one of them holds more
    const fits = width => {
      probe.style.cssText = `width:${width}px;height:1px;padding:0;border:0;margin:0;max-width:none`;
      return width <= room || (widthInside() >= width && fixed.every(([e, before]) => e.offsetWidth <= before));
    };
    let low = 0, high = most;
    editor.silently(() => {
      block.append(probe);
      while (low < high) {
        const middle = Math.ceil((low + high) / 2);
        if (fits(middle)) low = middle;
        else high = middle - 1;
      }
      probe.remove();
    });
    return low;
  };

  const {isClear, isButton, boxOf, chooseBox, textsOf, place, isHere, chosenLink, writeAt, writeOver, writeInLink, rememberButton, emptiedButton,
    isWritten, placeOfText, goOnAt, forgetPlace} = editor.links;

  // What isn't seen

  const isSeen = node => {
    const at = node.nodeType === 3 ? node.parentElement : node;
    if (!at.getClientRects().length) return false;
    for (let e = at; e && e !== document.body; e = e.parentElement) {
      const style = getComputedStyle(e);
      if (style.opacity === '0' || style.visibility === 'hidden') return false;
      if (style.overflowY === 'hidden' && style.display !== 'inline' && !e.clientHeight) return false;
    }
    return node.nodeType === 3 ? parseFloat(getComputedStyle(at).fontSize) > 1 : at.offsetWidth > 1 || at.offsetHeight > 1;
  };
  editor.isSeen = isSeen;
  // The first text of the selection that people see.
  function firstChosen() {
    const s = selection();
    if (!s.rangeCount || s.isCollapsed) return null;
    const range = s.getRangeAt(0), {startContainer, startOffset, commonAncestorContainer: around} = range;
    const walk = document.createTreeWalker(around, NodeFilter.SHOW_TEXT);
    const isChosen = n => range.intersectsNode(n) && n.data.slice(n === startContainer ? startOffset : 0).trim();
    for (let n = around.nodeType === 3 ? around : walk.nextNode(); n; n = walk.nextNode()) if (isChosen(n) && isSeen(n)) return n;
    return null;
  }

  // From a cell into the text below its table: the engine would bring the rest of that text into the cell.
  function deleteBelowTable(replaces) {
    const {startContainer, startOffset, endContainer, endOffset} = selection().getRangeAt(0), below = document.createRange();
    const cellOf = node => (node.nodeType === 1 ? node : node.parentElement).closest('td,th');
    let table = cellOf(startContainer)?.closest('table');
    while (table && cellOf(table)?.closest('table').contains(endContainer) === false) table = cellOf(table).closest('table');
    if (!table || table.contains(endContainer) || cellOf(table.parentNode) !== cellOf(endContainer)) return;
    below.setStartAfter(table);
    below.setEnd(endContainer, endOffset);
    const line = editor.blockOf(endContainer), isChosen = !!String(below).trim() || !!below.cloneContents().querySelector('img,hr,input');
    if (!isChosen && replaces) return; // it ends with the text, see endWithText
    if (isChosen) below.deleteContents();
    if (isChosen && /^(p|div|h[1-6])$/.test(line.localName) && !line.textContent.trim() && !line.querySelector('img,hr,input')) line.remove();
    const last = [...table.querySelectorAll('td,th')].at(-1);
    selection().setBaseAndExtent(startContainer, startOffset, last, last.childNodes.length);
  }

  // An empty page is one: colours, rules and the title of the old message would go on in the next.
  function emptyPage() {
    document.body.replaceChildren();
    for (const {name} of [...document.body.attributes]) document.body.removeAttribute(name);
    const stays = 'meta[charset],meta[http-equiv="content-type" i],meta[name="viewport" i]';
    for (const e of [...document.head.childNodes]) if (!e.matches?.(stays)) e.remove();
    selection().setPosition(document.body, 0);
  }

  // Whoever deletes all that he sees means all: a hidden preheader, a counting pixel and what only Outlook reads would stay
  // in the next message. `replaces`: something comes in their place, and takes over the looks where nothing is hidden.
  function emptyIfAll(replaces) {
    const s = selection();
    if (!s.rangeCount || s.isCollapsed) return false;
    const range = s.getRangeAt(0), leaves = [];
    const walk = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_COMMENT);
    for (let n; n = walk.nextNode();) if (n.nodeType === 3 ? n.data.trim() : n.nodeType === 8 || /^(img|hr|input)$/.test(n.localName)) leaves.push(n);
    const seen = leaves.filter(n => n.nodeType !== 8 && isSeen(n)), first = seen[0], last = seen.at(-1);
    const inside = (n, end) => n.nodeType === 3
      ? range.isPointInRange(n, end ? n.data.trimEnd().length : n.length - n.data.trimStart().length)
      : range.isPointInRange(n.parentNode, [...n.parentNode.childNodes].indexOf(n) + (end ? 1 : 0));
    if (!first || !inside(first, false) || !inside(last, true) || (replaces && seen.length === leaves.length))
      return editor.removeFirstField(), deleteBelowTable(replaces), editor.clearCells() && !replaces;
    emptyPage();
    return true;
  }

  // A word further than the last one of a cell there is only the way to the next cell.
  function isBetweenCells() {
    const {startContainer, endContainer} = selection().getRangeAt(0), cellOf = node => (node.nodeType === 1 ? node : node.parentElement).closest('td,th');
    return cellOf(startContainer) !== cellOf(endContainer) && !String(selection()).trim() &&
      !selection().getRangeAt(0).cloneContents().querySelector('img,hr,input');
  }

  // The blank that holds an empty cell open goes with the first letter; one that was typed stays.
  let typedIn = null;
  document.addEventListener('input', () => typedIn = selection().focusNode);
  function chooseBlank() {
    const block = editor.blockOf(selection().focusNode);
    if (!/^[ \t\r\n]*\u00a0[ \t\r\n]*$/.test(block.textContent) || block.querySelector('img,hr,input,table')) return;
    const text = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
    while (text.nextNode() && !text.currentNode.data.includes('\u00a0'));
    const {currentNode: node} = text, at = node.data.indexOf('\u00a0');
    if (node !== typedIn) selection().setBaseAndExtent(node, at, node, at + 1);
  }

  // The engine extends a triple click, and a line chosen by keys, to the start of what follows, perhaps in another cell. What
  // comes in its place would join the two.
  function endWithText() {
    const s = selection();
    if (!s.rangeCount) return;
    if (s.isCollapsed) return editor.leaveGap(), chooseBlank();
    if (isBetweenCells()) return s.collapseToStart();
    const {startContainer, startOffset, endContainer, endOffset, commonAncestorContainer} = s.getRangeAt(0), range = s.getRangeAt(0);
    const walk = document.createTreeWalker(commonAncestorContainer, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
    let last = null;
    for (let n; n = walk.nextNode();) {
      const chosen = n === endContainer ? endOffset : n.length;
      if (n.nodeType === 3 ? range.intersectsNode(n) && n.data.slice(0, chosen).trim() : /^(img|hr|input)$/.test(n.localName) && s.containsNode(n))
        last = n;
    }
    if (last && last.nodeType !== 3 && editor.blockOf(last.parentNode) !== editor.blockOf(endContainer))
      return s.setBaseAndExtent(startContainer, startOffset, last.parentNode, [...last.parentNode.childNodes].indexOf(last) + 1);
    if (last?.nodeType !== 3 || last === endContainer) return;
    const end = last.data.trimEnd().length;
    if (last !== startContainer || end > startOffset) s.setBaseAndExtent(startContainer, startOffset, last, end);
  }
  editor.endWithText = endWithText;

  // Containers of columns have letters of size 0, so that no blank pushes a column aside. Beside a column one would write
  // without seeing anything.
  const isTiny = () => {
    const at = selection().focusNode;
    if (!at) return false;
    const {fontSize, lineHeight} = getComputedStyle(at.nodeType === 1 ? at : at.parentElement), size = parseFloat(fontSize);
    return size < 4 || parseFloat(lineHeight) < size * .8;
  };
  // So has what is around a picture. Without the picture, or when a text was joined to it, it is a line like others.
  function openLine(isJoined) {
    const line = isTiny() && editor.blockOf(selection().focusNode);
    if (!line || !!line.textContent.trim() !== !!isJoined || (!isJoined && line.querySelector('img,table,hr,input'))) return;
    for (const name of ['font-size', 'line-height']) line.style.removeProperty(name);
    if (!line.getAttribute('style')) line.removeAttribute('style');
  }
  function sizeAround() {
    const walk = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    for (let n; n = walk.nextNode();) {
      const size = n.data.trim() ? getComputedStyle(n.parentElement).fontSize : '';
      if (parseFloat(size) >= 10 && parseFloat(size) <= 20 && n.parentElement.getClientRects().length) return size;
    }
    return '14px';
  }

  // The colour that an element stands on.
  const groundOf = e => {
    while (e.parentElement && isClear(getComputedStyle(e).backgroundColor)) e = e.parentElement;
    return e;
  };
  const sectionOf = e => getComputedStyle(groundOf(e)).backgroundColor;

  // What comes from another place keeps its colours, which may be those of this place. Texts that nobody could read take the
  // colour of what is around them, unless they bring what they stand on.
  const Readable = 3; // to 1
  const isReadable = e => {
    const light = color => {
      const [r, g, b] = color.match(/[\d.]+/g).map(v => (v /= 255) <= .03928 ? v / 12.92 : ((v + .055) / 1.055) ** 2.4);
      return .2126 * r + .7152 * g + .0722 * b + .05;
    };
    const ground = sectionOf(e), [a, b] = [light(getComputedStyle(e).color), isClear(ground) ? 1.05 : light(ground)];
    return Math.max(a / b, b / a) >= Readable;
  };
  const unreadable = () => textsOf(document.body).filter(text => !isReadable(text.parentElement));
  function keepReadable(run, before = new Set(unreadable()), elements = new Set(document.querySelectorAll('*'))) {
    run();
    // Links have a colour of their own.
    const asAround = link => {
      if (link && !isReadable(link) && isReadable(link.parentElement)) link.style.color = getComputedStyle(link.parentElement).color;
    };
    for (const text of unreadable()) {
      if (before.has(text) || !elements.has(groundOf(text.parentElement))) continue;
      const isOfPage = e => e === document.body || (elements.has(e) && /^(td|th|table)$/.test(e.localName));
      for (let e = text.parentElement; !isOfPage(e) && !isReadable(text.parentElement); e = e.parentElement) {
        e.removeAttribute('color');
        e.style.removeProperty('color');
        if (!e.getAttribute('style')) e.removeAttribute('style');
        asAround(text.parentElement.closest('a'));
      }
    }
  }

  // Who clicks below a table that ends the message, or a cell, goes on below it. The engine would write above.
  const tableAtEnd = holder => {
    let last = holder.lastChild;
    while (last && (last.nodeType === 8 || (last.nodeType === 3 && !last.data.trim()))) last = last.previousSibling;
    return last?.localName === 'table' ? last : /^(div|ul|ol|li)$/.test(last?.localName) ? tableAtEnd(last) : null;
  };
  // The same above one of people's own that comes first. Beside such a table its upper half means above.
  const tableAtStart = holder => {
    const first = [...holder.childNodes].find(node => node.nodeType === 1 ? node.getClientRects().length : node.nodeType === 3 && node.data.trim());
    return first?.localName === 'table' ? editor.isLayout(first) ? null : first : first?.localName === 'div' ? tableAtStart(first) : null;
  };
  document.addEventListener('click', event => {
    const holder = event.target.closest('td,th,li,div,body') || document.body, first = tableAtStart(holder), last = tableAtEnd(holder);
    if (!selection().isCollapsed) return;
    if (event.target.closest('td,th,li') === null && editor.stayInFrame?.()) return;
    const isPast = (table, isBelow) => {
      const {top, bottom, right} = table.getBoundingClientRect(), isBeside = event.clientX > right && !editor.isLayout(table);
      const edge = isBeside ? (top + bottom) / 2 : isBelow ? bottom : top;
      return isBelow ? event.clientY > edge : event.clientY < edge;
    };
    if (first && isPast(first, false)) selection().setPosition(holder, 0);
    else if (last && isPast(last, true)) selection().setPosition(holder, holder.childNodes.length);
    else goIntoDesign(event.clientX, event.clientY);
  });
  // A click beside columns or the whole letter means the text at that height; above the letter, its first one.
  function goIntoDesign(x, y) {
    const here = document.caretRangeFromPoint(x, y), {startContainer: at, startOffset} = editor.rangeAt(x, y) || {};
    const link = at && (at.closest ? at : at.parentElement).closest('a[href]');
    if (at && at !== here.startContainer && !(link && isButton(link))) return selection().setPosition(at, startOffset);
    const {focusNode: holder, focusOffset} = selection();
    if (holder?.nodeType !== 1 || holder.closest('td,th,body').textContent.trim() !== document.body.textContent.trim()) return;
    const next = [...holder.childNodes].slice(focusOffset).find(node => node.nodeType === 1);
    const table = next?.localName === 'table' ? next : next?.querySelector('table');
    if (table && editor.isLayout(table)) editor.goInside(true);
  }
  // One that is a line of its own.
  const pictureAlone = node => {
    const image = node.localName === 'img' ? node : node.querySelector('img');
    return image && getComputedStyle(image).display === 'block' ? image : null;
  };
  // Beside it the engine would go to the start or the end of the whole page.
  document.addEventListener('keydown', event => {
    if (!/^(Home|End)$/.test(event.key) || event.ctrlKey || event.shiftKey || event.altKey || !selection().rangeCount) return;
    const {startContainer: holder, startOffset} = selection().getRangeAt(0), beside = holder.childNodes;
    const image = editor.pictures.taken() || [beside[startOffset - 1], beside[startOffset]].find(node => node?.localName === 'img');
    if (!image || !pictureAlone(image)) return;
    event.preventDefault();
    const whole = image.closest('a') || image;
    selection().setPosition(whole.parentNode, [...whole.parentNode.childNodes].indexOf(whole) + (event.key === 'End' ? 1 : 0));
  });
  function beginBeside() {
    const {focusNode: holder, focusOffset, isCollapsed} = selection();
    if (!isCollapsed || holder?.nodeType !== 1 || editor.stayInFrame?.()) return;
    const nodes = [...holder.childNodes], first = tableAtStart(holder), last = tableAtEnd(holder);
    const isBehind = table => nodes.slice(0, focusOffset).some(node => node.contains(table));
    const isPicture = node => node?.nodeType === 1 && !!node.matches('img,a') && !!pictureAlone(node);
    if (first && !isBehind(first)) beginLine(holder, nodes.find(node => node.contains(first)));
    else if (last && isBehind(last)) beginLine(holder, null);
    else if (!holder.textContent.trim() && [nodes[focusOffset - 1], nodes[focusOffset]].some(isPicture)) beginLine(holder, nodes[focusOffset] || null);
  }
  // By keyboard nobody would leave a table that ends the message, or a text in a section of it, for a line below.
  editor.goOnBelow = table => {
    const holder = table.parentNode.closest('td,th,li,body'), isAlone = holder.textContent.trim() === table.textContent.trim();
    if (tableAtEnd(holder) === table && (holder === document.body ? !editor.isPart : holder.localName === 'li' || !isAlone)) beginLine(table.parentNode, null);
  };
  // The longest text on that colour: what most of the letter looks like.
  const mainText = section => textsOf(document.body)
    .filter(text => isSeen(text) && sectionOf(text.parentElement) === section && !text.parentElement.closest('a,h1,h2,h3'))
    .reduce((longest, text) => longest && longest.data.trim().length >= text.data.trim().length ? longest : text, null);
  function beginLine(holder, next) {
    // The parser puts the blanks behind "</body>" there, too: the line comes before them.
    if (!next) for (let last = holder.lastChild; last?.nodeType === 3 && !last.data.trim(); last = last.previousSibling) next = last;
    // As the text above on the same colour: that of a button would be white on white. Lines of the letter come first, since a
    // table from a spreadsheet has a font of its own.
    const section = sectionOf(holder), room = holder.closest('td,th,body'), above = document.createRange();
    above.setStart(room, 0);
    next ? above.setEndBefore(next) : above.setEnd(holder, holder.childNodes.length);
    const texts = textsOf(room).filter(text => sectionOf(text.parentElement) === section);
    const isLine = text => isSeen(text) && text.parentElement.closest('table,a,h1,h2,h3') === holder.closest('table');
    const isAbove = text => above.intersectsNode(text);
    const nearby = texts.filter(text => isAbove(text) && isLine(text)).at(-1) || texts.find(isLine) ||
      (parseFloat(holder.style.fontSize) ? null : texts.filter(isAbove).at(-1)) || (room === document.body ? null : mainText(section));
    const looks = getComputedStyle(nearby?.parentElement || holder), line = document.createElement('div');
    line.style.cssText = `font-family: ${looks.fontFamily}; font-size: ${looks.fontSize}; color: ${looks.color}`;
    line.append(document.createElement('br'));
    holder.insertBefore(line, next);
    selection().setPosition(line, 0);
  }

  // A new line in a button would be dark on its colour: behind its text one goes on below it, elsewhere the text gets two lines.
  function leaveButton() {
    const {node, offset} = place(), link = (node?.nodeType === 3 ? node.parentElement : node)?.closest('a[href]');
    if (!link || !isButton(link)) return false;
    const texts = textsOf(link), isEnd = node === texts.at(-1) ? !node.data.slice(offset).trim() : !texts.length;
    const box = boxOf(link);
    if (!isEnd) run('insertLineBreak');
    else if (!box) return false;
    else editor.step(() => beginLine(box.parentElement, box.nextSibling));
    return true;
  }

  // From its last, empty point. The engine would go on in a line without the looks of the list.
  function leaveList() {
    const point = editor.around('li');
    if (!point || !selection().isCollapsed || point.textContent.trim() || point.querySelector('img,hr,input,table,li')) return false;
    if (point.parentNode.parentNode !== document.body || !editor.stayInFrame?.()) editor.commands.DecreaseIndentation();
    return true;
  }

  // A key that deletes beside a table chooses it for the next press. The engine does so too, but a letter would then take the
  // place of the table instead of going on in the line.
  let besideTable = null; // {table, node, offset: where the caret was}
  function tableBeside(isForward) {
    const {node, offset} = place(), at = node?.nodeType === 1 ? node : node?.parentElement, between = document.createRange();
    if (!node) return null;
    between.setStart(node, offset);
    const rooms = isForward ? 'td,th,body' : 'td,th,li,body', room = at.closest(rooms);
    const isOnSide = table => table.parentNode.closest(rooms) === room && between.comparePoint(table, 0) === (isForward ? 1 : -1);
    const table = [...room.querySelectorAll('table')][isForward ? 'find' : 'findLast'](isOnSide);
    if (!table) return null;
    isForward ? between.setEndBefore(table) : between.setStartAfter(table), isForward || between.setEnd(node, offset);
    const lines = [...room.querySelectorAll('br')].filter(line => between.intersectsNode(line));
    const isLineBetween = lines.length > 1 || lines.some(line => editor.blockOf(line) !== editor.blockOf(at));
    return /[^ \t\r\n]/.test(between) || isLineBetween || between.cloneContents().querySelector('img,hr,input') ? null : table;
  }
  const isTableChosen = () => {
    const {table, node} = besideTable || {}, range = selection().rangeCount && selection().getRangeAt(0);
    return !!range && !!table?.isConnected && node.isConnected && range.startContainer === table.parentNode &&
      range.endOffset === range.startOffset + 1 && table.parentNode.childNodes[range.startOffset] === table;
  };
  function chooseTable(isForward) {
    const table = selection().isCollapsed && tableBeside(isForward), line = table && editor.blockOf(selection().focusNode);
    if (!table) return false;
    if (isHeld) return true; // it was meant for the line
    if (/^(p|div|h[1-6])$/.test(line.localName) && !line.textContent.trim() && !line.querySelector('img,hr,input,table')) {
      if (!isForward) return false;
      editor.step(() => {
        line.remove();
        const cell = !editor.isLayout(table) && table.querySelector('td,th'), holder = table.parentNode;
        if (cell) return selection().setPosition(cell, 0);
        // A button or another part of the design: one goes on in the text above.
        const isAbove = text => isSeen(text) && text.compareDocumentPosition(table) === Node.DOCUMENT_POSITION_FOLLOWING;
        const above = textsOf(holder.closest('td,th,body')).filter(isAbove).at(-1);
        above ? selection().setPosition(above, above.data.trimEnd().length) : selection().setPosition(holder, [...holder.childNodes].indexOf(table));
      });
    } else {
      besideTable = {table, ...place()};
      const at = [...table.parentNode.childNodes].indexOf(table);
      selection().setBaseAndExtent(table.parentNode, at, table.parentNode, at + 1);
    }
    return true;
  }
  function leaveTable() {
    if (isTableChosen()) selection().setPosition(besideTable.node, besideTable.offset);
    besideTable = null;
  }

  // Enter would delete a chosen button, link or picture: one goes on behind it.
  function goOnBehindChosen() {
    const image = editor.pictures.taken(), link = !image && chosenLink();
    if (link) selection().setPosition(textsOf(link).at(-1), textsOf(link).at(-1).data.trimEnd().length);
    if (!image) return false;
    editor.pictures.take(null);
    const block = editor.blockOf(image.parentNode), isInText = !!block.textContent.trim();
    const holder = isInText || /^(td|th|div|body)$/.test(block.localName) ? block : block.parentNode;
    const next = [...holder.childNodes].find(child => child.contains(image)).nextSibling;
    if (isInText) return selection().setPosition(holder, next ? [...holder.childNodes].indexOf(next) : holder.childNodes.length), false;
    editor.step(() => beginLine(holder, next));
    return true;
  }

  // Over text of one paragraph, in the looks that most of it has. The engine would take along the elements around it, and write
  // their looks in a way of its own.
  function writeOverChosen(text) {
    const s = selection();
    if (!s.rangeCount || s.isCollapsed || isTiny()) return false;
    const {startContainer, startOffset, endContainer, endOffset, commonAncestorContainer} = s.getRangeAt(0), range = s.getRangeAt(0);
    const walk = document.createTreeWalker(commonAncestorContainer, NodeFilter.SHOW_TEXT), parts = [];
    for (let n = commonAncestorContainer.nodeType === 3 ? commonAncestorContainer : walk.nextNode(); n; n = walk.nextNode()) {
      const from = n === startContainer ? startOffset : 0, to = n === endContainer ? endOffset : n.length;
      if (range.intersectsNode(n) && to > from && (parts.length || n.data.slice(from, to).trim())) parts.push({node: n, from, to});
    }
    const linkOf = ({node}) => node.parentElement.closest('a'), isOneLink = parts.every(part => linkOf(part) === linkOf(parts[0]));
    const keepable = isOneLink ? parts : parts.filter(part => !linkOf(part)); // a link goes with its text
    if (!keepable.length || range.cloneContents().querySelector('img,hr,input') ||
        parts.some(({node}) => editor.blockOf(node) !== editor.blockOf(parts[0].node))) return false;
    for (const line of [...editor.blockOf(parts[0].node).querySelectorAll('br')]) if (range.intersectsNode(line)) line.remove();
    const letters = ({node, from, to}) => node.data.slice(from, to).trim().length;
    const looksOf = ({node}) => {
      const {font, color, textDecorationLine, backgroundColor} = getComputedStyle(node.parentElement);
      return [font, color, textDecorationLine, backgroundColor].join();
    };
    const lettersOfLooks = new Map();
    for (const part of keepable) lettersOfLooks.set(looksOf(part), (lettersOfLooks.get(looksOf(part)) || 0) + letters(part));
    const weight = part => lettersOfLooks.get(looksOf(part));
    const main = keepable.reduce((most, part) => weight(part) > weight(most) ? part : most);
    for (let {node, from, to} of parts) {
      node.deleteData(from, to - from);
      while (!node.textContent && !node.contains(main.node) && node !== commonAncestorContainer) {
        const up = node.parentNode;
        node.remove();
        node = up;
      }
    }
    writeAt(main.node, main.from, text);
    return true;
  }
  document.addEventListener('input', event => {
    if (!event.inputType.startsWith('delete')) return;
    const left = around.find(e => e.isConnected);
    if (left) removeBand(left, true);
    openLine(true);
    around = [];
    cleared = clears ? place() : null;
  }, true);

  // A section whose lines are deleted together leaves no coloured band behind, one of a single line when the key is pressed
  // once more. Cells beside others stay, and so do pictures in the background.
  let clears = false, cleared = null; // a selection, and where it was
  let isHeld = false; // the key
  document.addEventListener('keydown', event => isHeld = event.repeat, true);
  let around = []; // the elements around lines that are deleted, from inside
  function removeBand(from, all) {
    const isEmpty = e => !e.textContent.trim() && !e.querySelector('img,hr,input,iframe,video');
    const isAlone = e => [...e.parentElement.children].every(other => other === e || other.localName === 'br');
    let band = null, isColoured = false;
    for (let e = from; e && e !== document.body && isEmpty(e); e = e.parentElement) {
      const {backgroundColor, backgroundImage} = getComputedStyle(e);
      if (backgroundImage !== 'none') return false;
      isColoured ||= !isClear(backgroundColor);
      band = e;
      if (!all && !isAlone(e)) break;
    }
    if (!isColoured || /^(td|th)$/.test(band.localName)) return false;
    for (const direction of ['backward', 'forward'])
      if (band.contains(selection().focusNode)) selection().modify('move', direction, 'character');
    band.remove();
    return true;
  }

  // An input method writes by itself, and only afterwards its text can come into the link that it was meant for.
  let composing = null; // {link: chosen, text: of it}
  document.addEventListener('compositionstart', () => {
    if (selection().rangeCount && !selection().isCollapsed) editor.clearCells();
    endWithText();
    const link = chosenLink() || emptiedButton(), {node} = place();
    const at = link || (node?.nodeType === 3 && node.parentElement.closest('a[href]'));
    composing = at && (link || isWritten() || isButton(at)) ? {link, text: link?.textContent, written: placeOfText()} : null;
    if (composing) editor.beginStep();
  }, true);
  document.addEventListener('compositionend', event => {
    const {link, text, written: before} = composing || {}, isLost = link && !(link.isConnected && link.textContent === text);
    if (!composing || !(event.data || isLost)) return composing = null;
    composing = null;
    editor.undo();
    editor.beginStep();
    if (before) goOnAt(before);
    if (!event.data) return selection().collapseToEnd(); // the engine still deletes what is selected
    if (link) writeOver(link, event.data);
    else if (!writeInLink(event.data)) run('insertText', event.data);
  }, true);

  document.addEventListener('beforeinput', event => {
    if (event.isComposing || !event.cancelable || /^(format|history)/.test(event.inputType)) return;
    if (/^insert(Paragraph|LineBreak)$/.test(event.inputType) && goOnBehindChosen()) return event.preventDefault();
    const deletes = event.inputType.startsWith('delete');
    if (!deletes) leaveTable();
    else if (isHeld && isTableChosen()) return event.preventDefault();
    if (!selection().isCollapsed && editor.removeField() && deletes) return event.preventDefault();
    if (emptyIfAll(!deletes) && deletes) return event.preventDefault();
    if (deletes) {
      if (!selection().isCollapsed && isBetweenCells()) return event.preventDefault(), selection().collapseToStart();
      around = [];
      if (/\S\s*\n\s*\S/.test(String(selection())))
        for (let e = selection().getRangeAt(0).commonAncestorContainer; e; e = e.parentElement) around.push(e);
      clears = !selection().isCollapsed;
      if (!clears && !isHeld && isHere(cleared) && editor.step(() => removeBand(caretElement(), false))) return event.preventDefault();
      if (/ward$/.test(event.inputType) && chooseTable(/Forward$/.test(event.inputType))) return event.preventDefault();
      return rememberButton(event.inputType === 'deleteByCut');
    }
    if (event.inputType !== 'insertFromDrop') endWithText(), beginBeside();
    const isPoint = event.inputType !== 'insertFromDrop' && editor.beginPoint();
    if (event.inputType === 'insertParagraph' && (isPoint || leaveList() || leaveButton())) return event.preventDefault();
    const link = event.inputType === 'insertText' && event.data && (chosenLink() || emptiedButton());
    if (!link) openLine();
    if (event.inputType !== 'insertText' || !event.data) return;
    if (link) writeOver(link, event.data);
    if (link || writeOverChosen(event.data) || writeInLink(event.data)) return event.preventDefault();
    if (!isTiny()) return;
    event.preventDefault();
    const range = selection().getRangeAt(0), text = document.createElement('span');
    text.style.fontSize = sizeAround();
    if (parseFloat(getComputedStyle(caretElement()).lineHeight) < 4) text.style.lineHeight = 'normal';
    text.textContent = event.data;
    range.deleteContents();
    range.insertNode(text);
    selection().setPosition(text.firstChild, event.data.length);
  }, true);

  // Commands

  const run = (name, value) => editor.step(() => document.execCommand(name, false, value));
  // A double click on "{Name}" chooses the word. Formats that end inside the braces would take the field apart, and nobody
  // would fill it in.
  function chooseWholeFields() {
    const s = selection();
    if (!s.rangeCount || s.isCollapsed) return;
    const range = s.getRangeAt(0), fieldAt = (node, offset) =>
      [...(node.nodeType === 3 ? node.data : '').matchAll(/\{[^{}]+\}/g)].find(field => field.index < offset && offset < field.index + field[0].length);
    const first = fieldAt(range.startContainer, range.startOffset), last = fieldAt(range.endContainer, range.endOffset);
    if (first || last) s.setBaseAndExtent(range.startContainer, first ? first.index : range.startOffset,
                                          range.endContainer, last ? last.index + last[0].length : range.endOffset);
  }
  editor.chooseWholeFields = chooseWholeFields;
  // The engine looks at where the selection begins to tell whether all is bold: a table or a hidden text never is.
  function runOnLetters(name, value) {
    const s = selection(), first = firstChosen(), {startContainer, startOffset, endContainer, endOffset} = s.rangeCount ? s.getRangeAt(0) : {};
    if (!first || first === startContainer) return run(name, value);
    s.setBaseAndExtent(first, 0, endContainer, endOffset);
    run(name, value);
    const now = s.getRangeAt(0);
    if (startContainer.nodeType === 1 && startContainer.isConnected) s.setBaseAndExtent(startContainer, startOffset, now.endContainer, now.endOffset);
  }
  // For a text of another size the engine hands the size around it down to all beside it: headings would shrink to that.
  let headings = [];
  const rememberHeadings = () => {
    headings = [...document.querySelectorAll('h1,h2,h3,h4,h5,h6')].filter(h => !h.style.fontSize).map(h => [h, getComputedStyle(h).fontSize]);
  };
  const keepHeadings = () => {
    const chosen = selection().rangeCount && !selection().isCollapsed && selection().getRangeAt(0);
    for (const [h, size] of headings) if (h.style.fontSize && !(chosen && chosen.intersectsNode(h))) h.style.fontSize = size;
    headings = [];
  };
  document.addEventListener('beforeinput', rememberHeadings, true);
  document.addEventListener('input', keepHeadings, true);
  const format = (name, value) => editor.step(() => {
    editor.beginText?.(); // else the first letter of an empty message drops what was chosen for it
    chooseWholeFields();
    rememberHeadings();
    runOnLetters(name, value);
    keepHeadings();
    editor.keepFieldsOfLists();
    if (!name.startsWith('justify')) editor.tellKeptLetters();
  });
  const formats = {formatBold: 'bold', formatItalic: 'italic', formatUnderline: 'underline'}; // keys of the engine
  document.addEventListener('beforeinput', event => {
    if (!formats[event.inputType]) return;
    event.preventDefault();
    format(formats[event.inputType]);
  }, true);
  const style = name => () => format(name);
  const reveal = () => {
    const at = selection().focusNode;
    (at?.nodeType === 1 ? at.childNodes[selection().focusOffset - 1] || at : at?.parentElement)?.scrollIntoView?.({block: 'nearest'});
  };
  editor.reveal = reveal;
  // "background: transparent" comes apart into eight rules that say nothing. Pictures of this machine's disks never leave it.
  const withoutInitials = e => {
    for (const name of [...e.style]) {
      const value = e.style.getPropertyValue(name), isElsewhere = /url\((?!"?https?:)/i.test(value);
      if (value === 'initial' || isElsewhere || (name === 'background-color' && value === 'transparent')) e.style.removeProperty(name);
    }
    if (!e.getAttribute('style')) e.removeAttribute('style');
  };
  // The engine copies and drags words in the colour of the section that they stood in.
  let section = ''; // its colour
  const rememberSection = () => {
    if (!selection().rangeCount) return;
    section = sectionOf(editor.blockOf(selection().getRangeAt(0).commonAncestorContainer));
  };
  // Of a button's table nothing shows but the corners.
  const isBoxOfButton = table => {
    const cells = table.querySelectorAll('td,th'), link = table.querySelector('a');
    return table.localName === 'table' && cells.length === 1 && link?.textContent.trim() === table.textContent.trim() &&
      [cells[0], link].some(e => e.style.backgroundColor || e.hasAttribute('bgcolor'));
  };
  const hasOwnGround = e => /^(table|tbody|thead|tfoot|tr|td|th)$/.test(e.localName) && !isBoxOfButton(e);
  const withoutSection = (e, color) => {
    if (hasOwnGround(e) || e.style.backgroundColor !== color) return;
    e.style.removeProperty('background-color');
    if (!e.getAttribute('style')) e.removeAttribute('style');
  };
  // It copies the width of a picture that fills its place, "100%", as the pixels that this was on the screen.
  const asWide = ({localName, style: {width, maxWidth}, style}) => {
    if (localName === 'img' && /px$/.test(width) && /px$/.test(maxWidth) && parseFloat(width) <= parseFloat(maxWidth)) style.width = '100%';
  };
  for (const type of ['copy', 'cut', 'dragstart']) document.addEventListener(type, rememberSection, true);
  // So does what is joined to another section, or split off a button.
  let beforeInput = null;
  document.addEventListener('beforeinput', event => {
    const mayMix = /^insert(FromDrop|Paragraph)/.test(event.inputType) || (selection().rangeCount && !selection().isCollapsed);
    beforeInput = mayMix && !event.inputType.startsWith('format') ? new Set(unreadable()) : null;
  }, true);
  document.addEventListener('input', event => {
    if (event.inputType !== 'insertFromDrop' || !selection().rangeCount) return;
    const range = selection().getRangeAt(0);
    for (const e of document.querySelectorAll('span[style],font[style],table[style]')) if (range.intersectsNode(e)) withoutSection(e, section);
  }, true);
  // Chats keep their lines by a rule of their page, and menus hold dish and price apart by another.
  function keepLines(all) {
    for (const e of all.querySelectorAll('[style]'))
      if (/flex|grid/.test(e.style.display)) for (const item of [...e.children].slice(1)) if (isInLine(item)) item.before(' ');
    for (const text of textsOf(all)) {
      const rule = /white-space(?:-collapse)?:\s*(pre\S*|break-spaces)/.exec(text.parentElement?.closest('[style*="white-space"]')?.getAttribute('style'));
      if (!rule || text.parentElement.closest('pre') || !/\n|\t|  /.test(text.data)) continue;
      const lines = text.data.split('\n').map(line =>
        /pre-line|breaks/.test(rule[1]) ? line : line.replace(/\t/g, '    ').replace(/^ | (?= )/g, '\u00a0'));
      text.replaceWith(...lines.flatMap((line, i) => i ? [document.createElement('br'), line] : [line]));
    }
  }
  // Elsewhere there was room for it.
  const fitted = e => {
    const {style, localName} = e, width = /px$/.test(style.width) ? style.width : /^\d+$/.test(e.getAttribute('width')) && e.getAttribute('width') + 'px';
    for (const name of ['min-width', 'white-space']) style.removeProperty(name);
    // The paper of the page that it comes from; here another colour may lie behind it.
    if (/^(white|#fff(fff)?|rgb\(255, 255, 255\))$/.test(style.backgroundColor) && !hasOwnGround(e))
      style.removeProperty('background-color');
    // Larger letters inside would get the height of these.
    if (/%$/.test(style.lineHeight)) style.lineHeight = +(parseFloat(style.lineHeight) / 100 * 1.15).toFixed(2);
    if (!width || /^(img|td|th|col)$/.test(localName)) return;
    style.width = localName === 'table' ? '100%' : '';
    style.maxWidth = width;
  };
  // Spreadsheets say so for 10 points, which browsers show much smaller.
  const withReadableSize = e => {
    if (e.style.fontSize && e.style.fontSize !== 'x-small') return;
    e.removeAttribute('size');
    e.style.fontSize = '13px';
  };
  // A table, and what comes with it, stands beside the paragraph with the caret, where the page's letters are others.
  const withFontOfText = all => {
    const {fontFamily, fontSize} = editor.fontOfText(), isOwn = (e, name) => e && (e.style[name] || isOwn(e.parentElement, name));
    if (!(parseFloat(fontSize) <= 20)) return; // a title isn't the text
    for (const e of all.querySelectorAll('td,th,p,div')) {
      if (!isOwn(e, 'fontFamily')) e.style.fontFamily = fontFamily;
      if (!isOwn(e, 'fontSize')) e.style.fontSize = fontSize;
    }
  };
  // The rule by which its own letter narrows it on phones stays behind.
  const narrowing = table => {
    const width = parseFloat(/px$/.test(table.style.width) ? table.style.width : /^\d+$/.test(table.getAttribute('width')) ? table.getAttribute('width') : 0);
    if (width >= 400) table.style.width = '100%', table.style.maxWidth = width + 'px';
  };
  document.addEventListener('input', () => {
    if (beforeInput) keepReadable(() => {}, beforeInput);
    beforeInput = null;
  }, true);
  // Outlook heeds the room around a button's text on its cell only, by a rule that the engine doesn't know and doesn't copy.
  const withRoomInOutlook = cell => {
    const {style, localName} = cell.children.length === 1 ? cell.firstElementChild : cell;
    if (localName === 'a' && style.display === 'inline-block' && style.padding && !/mso-padding/.test(cell.getAttribute('style')))
      cell.setAttribute('style', `${cell.getAttribute('style') || ''};mso-padding-alt:${style.padding}`.replace(/^;|;(?=;)/g, ''));
  };
  // Another picture has other sizes too, and programs would prefer those of the old one.
  const forgetSizes = image => {
    for (const name of ['srcset', 'sizes']) image.removeAttribute(name);
    for (const source of image.parentElement?.localName === 'picture' ? image.parentElement.querySelectorAll('source') : []) source.remove();
  };
  // The page reaches no web: new objects of it are asked for where those of the source are.
  const copyOf = address => location.href.replace(/\/*$/, '/web/') +
    encodeURIComponent(address.trim()).replace(/[!'()*~]/g, c => '%' + c.charCodeAt(0).toString(16).toUpperCase());
  const inPage = (name, value) =>
    name === 'style' ? value.replace(/url\((["']?)(https?:\/\/.*?)\1\)/gi, (_, quote, address) => `url(${quote}${copyOf(address)}${quote})`)
    : /^(src|background)$/.test(name) && /^\s*https?:\/\//i.test(value) ? copyOf(value) : value;
  const forPage = html => {
    if (!/https?:\/\//i.test(html)) return html;
    const fragment = document.createElement('template');
    fragment.innerHTML = html;
    for (const e of fragment.content.querySelectorAll('[src],[background],[style]'))
      for (const name of ['src', 'background', 'style'])
        if (e.hasAttribute(name)) e.setAttribute(name, inPage(name, e.getAttribute(name)));
    return fragment.innerHTML;
  };
  // Beside each other the engine brings a thousand elements in one by one, which takes seconds, and its own command minutes.
  const MostBeside = 100;
  function asOne(all) {
    if (all.childNodes.length <= MostBeside) return all;
    const one = document.createElement('div');
    one.append(all);
    return one;
  }
  const isInLine = e => e.matches('a,b,big,code,em,font,i,s,small,span,strong,sub,sup,u');
  // The engine copies all looks, also those that are the same here.
  const withoutLooksAround = e => {
    const looks = getComputedStyle(e);
    for (const name of [...e.style]) {
      const [before, value, priority] = [looks.getPropertyValue(name), e.style.getPropertyValue(name), e.style.getPropertyPriority(name)];
      e.style.removeProperty(name);
      if (looks.getPropertyValue(name) !== before) e.style.setProperty(name, value, priority);
    }
    if (!e.getAttribute('style')) e.removeAttribute('style');
    if (e.localName === 'span' && !e.attributes.length) e.replaceWith(...e.childNodes);
  };
  // With a word that was chosen by a double click the engine deletes a blank beside it.
  function chooseLetters() {
    const s = selection(), {anchorNode, anchorOffset, focusNode, focusOffset} = s;
    s.removeAllRanges();
    s.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
  }
  // The engine would give words the looks of the cell around their paragraph.
  function insertInLine(all, isCopied) {
    const parts = [...all.querySelectorAll('*')];
    if (!all.textContent.trim() || parts.length > MostBeside || !parts.every(isInLine)) return false;
    if (!selection().isCollapsed) chooseLetters(), run('delete');
    const {node, offset} = place(), isEmpty = node?.nodeType === 1 && node.childNodes.length === 1 && node.firstChild.localName === 'br';
    if (!isEmpty && (node?.nodeType !== 3 || !node.data.trim() || node.parentElement.closest('a[href]'))) return false;
    const range = selection().getRangeAt(0), last = textsOf(all).at(-1);
    if (isEmpty) node.firstChild.remove();
    else if (/\S\u00a0$/.test(node.data.slice(0, offset))) node.replaceData(offset - 1, 1, ' ');
    range.setStart(node, offset);
    range.insertNode(all);
    if (isCopied) parts.forEach(withoutLooksAround);
    selection().setPosition(last, last.length);
    return true;
  }
  function insertHtml(html, isCopied) {
    const all = document.createElement('template');
    all.innerHTML = html;
    if (insertInLine(all.content, isCopied)) return;
    if (all.content.childNodes.length <= MostBeside) return run('insertHTML', html);
    run('insertHTML', '<hr id="place-4a7">');
    const one = asOne(all.content);
    document.getElementById('place-4a7').replaceWith(one);
    selection().selectAllChildren(one);
    selection().collapseToEnd();
  }
  // In an empty line the font stands in elements that the engine drops for a picture, and whoever goes on below it would write
  // in another one: it becomes the line's own.
  function keepFont() {
    const at = caretElement(), block = at && selection().isCollapsed && editor.blockOf(at);
    if (!block || block === at || block.textContent.trim()) return;
    const line = editor.paragraphOf(at), font = getComputedStyle(at), own = getComputedStyle(line);
    for (const name of ['font-family', 'font-size', 'color'])
      if (own.getPropertyValue(name) !== font.getPropertyValue(name)) line.style.setProperty(name, font.getPropertyValue(name));
  }
  // The engine copies the blank beside a link or bold words so: the line could no longer wrap there.
  const withPlainBlanks = html => html.replace(/<span(\s[^>]*)?>(\u00a0|&nbsp;)<\/span>/gi, ' ');
  const into = (html, isPage, isOwn) => editor.step(() => {
    leaveTable();
    editor.makeRoomAtField();
    if (isPage) html = withPlainBlanks(html);
    emptyIfAll(!isPage) || endWithText();
    if (!isOwn) editor.beginText?.();
    beginBeside();
    openLine();
    keepFont();
    insertHtml(isTiny() ? `<div style="font-size: ${sizeAround()}; line-height: normal">${forPage(html)}</div>` : forPage(html), isPage);
    reveal();
  });
  // Lines of a text become paragraphs like the one they come into. The engine takes minutes to write a thousand of them: it
  // writes the first and the last, whose copies hold those between.
  function writeLines(value) {
    const lines = value.split(/\r\n|\r|\n/);
    run('insertText', lines[0].replace(/\t/g, '\u00a0\u00a0\u00a0 '));
    if (lines.length < 2) return;
    const around = [], first = selection().focusNode;
    for (let e = first.parentElement; first.nodeType === 3 && e.matches('a,b,big,code,em,font,i,s,small,span,strong,u'); e = e.parentElement)
      if (e.localName !== 'a') around.unshift(e);
    run('insertParagraph');
    // In an empty line the cursor may stand in the cell around it.
    run('insertText', lines.at(-1).replace(/\t/g, '\u00a0\u00a0\u00a0 ') || '.');
    const {focusNode: at, focusOffset} = selection(), block = editor.paragraphOf(at) || at, all = document.createDocumentFragment();
    block.removeAttribute?.('id');
    for (const line of lines.slice(1, -1)) {
      const paragraph = block.cloneNode(false);
      let inner = paragraph;
      for (const e of around) inner = inner.appendChild(e.cloneNode(false));
      if (line.trim()) inner.textContent = line.replace(/\t/g, '    ').replace(/^ | (?= )| $/g, '\u00a0');
      else inner.append(document.createElement('br'));
      all.append(paragraph);
    }
    block.before(block.localName === 'li' ? all : asOne(all));
    if (!lines.at(-1)) {
      at.deleteData(focusOffset - 1, 1);
      selection().setPosition(at, focusOffset - 1);
      if (!at.data) at.replaceWith(document.createElement('br')), selection().setPosition(block, 0);
    }
    reveal();
  }
  const text = value => value.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;');
  editor.commands = Object.assign(editor.commands || {}, {
    Undo: () => editor.undo(), Redo: () => editor.redo(),
    ToggleBold: style('bold'), ToggleItalic: style('italic'), ToggleUnderline: style('underline'),
    SetJustify: n => {
      const image = blockPicture();
      if (!image) return format(['justifyLeft', 'justifyCenter', 'justifyRight', 'justifyFull'][n - 1]);
      editor.step(() => {
        const {style} = image, side = n === 3 ? 'right' : 'left';
        if (floats(image) && n !== 2) { // with its distance from the text
          if (sideOf(image) !== (n === 3 ? 3 : 1)) [style.marginLeft, style.marginRight] = [style.marginRight, style.marginLeft];
          if (style.float) style.float = side;
          return image.setAttribute('align', side);
        }
        if (floats(image)) image.removeAttribute('align'), style.float = '', style.display = 'block';
        image.style.marginLeft = n === 2 || n === 3 ? 'auto' : '0';
        image.style.marginRight = n === 2 ? 'auto' : '0';
        alignAround(image, ['left', 'center', 'right', 'left'][n - 1]);
      });
    },
    SetFontName: name => format('fontName', name),
    SetFontHTMLSize: size => editor.step(() => {
      format('fontSize', size);
      // Lines of a fixed height would lie on each other.
      for (const e of document.querySelectorAll('font[size]'))
        if (selection().containsNode(e, true) && parseFloat(getComputedStyle(e).lineHeight) < parseFloat(getComputedStyle(e).fontSize) * 1.1)
          e.style.lineHeight = 'normal';
    }),
    SetForeColor: color => format('foreColor', color), SetBackColor: color => format('hiliteColor', color),
    SelectAll: () => selection().selectAllChildren(document.body),
    ClearSelection: () => editor.step(() => editor.removeField() || emptyIfAll(false) || run('delete')),
    SetSelText: value => editor.step(() => {
      if (value) leaveTable();
      if (/^\{[^{}]+\}$/.test(value)) chooseWholeFields(); // a double click chooses a name without its braces
      const isForSome = /^\{ref_[^{}]*\}$/.test(value);
      if (isForSome && editor.replaceParts(value)) return;
      if (!isForSome || selection().isCollapsed) editor.makeRoomAtField();
      emptyIfAll(true) || endWithText();
      if (value) editor.beginText?.();
      const isLine = value && !/\n/.test(value), link = isLine ? chosenLink() : null, points = editor.touchedPoints();
      if (link) writeOver(link, value);
      else if (!isLine || !writeOverChosen(value)) isTiny() ? into(text(value).replace(/\r?\n/g, '<br>')) : writeLines(value);
      if (value) editor.removeEmpty(points);
    }),
    InsertHTML: html => editor.step(() => {
      const known = new Set(document.images);
      into(html);
      for (const image of document.images) if (!known.has(image) && isCentred(image)) alignAround(image, 'center');
    }),
    InsertAtStart: html => editor.step(() => document.body.prepend(document.createRange().createContextualFragment(html))),
    // HTML from outside: the rules of its page go into its tags, since that page stays behind.
    InsertFragment: (html, styles, isOwn, copied) => {
      const fragment = document.createElement('template'), sheet = new CSSStyleSheet();
      fragment.innerHTML = html;
      if (styles) sheet.replaceSync(styles);
      for (const rule of [...sheet.cssRules].reverse()) {
        if (!rule.selectorText || /:/.test(rule.selectorText)) continue;
        for (const e of fragment.content.querySelectorAll(rule.selectorText))
          for (const name of rule.style)
            if (!e.style.getPropertyValue(name)) e.style.setProperty(name, rule.style.getPropertyValue(name));
      }
      for (const row of fragment.content.querySelectorAll('tr.field-4a7')) row.replaceWith(editor.rowOfField(row.textContent));
      for (const e of fragment.content.querySelectorAll('[style]')) {
        if (isOwn) withoutSection(e, copied?.section), asWide(e);
        withoutInitials(e);
      }
      if (!isOwn) for (const e of fragment.content.querySelectorAll('[class]:not(.field-4a7)')) e.removeAttribute('class');
      // Spreadsheets end with a comment, and the engine would go on elsewhere than in the table before it.
      for (let last = fragment.content.lastChild; last && (last.nodeType === 8 || (last.nodeType === 3 && !last.data.trim() && last.previousSibling?.nodeType === 8)); last = fragment.content.lastChild)
        last.remove();
      if (isOwn) fragment.content.querySelectorAll('table').forEach(narrowing);
      if (!isOwn) keepLines(fragment.content);
      if (!isOwn) for (const e of fragment.content.querySelectorAll('[style],table[width]')) fitted(e);
      if (!isOwn) for (const e of fragment.content.querySelectorAll('[style*="x-small"],font[size="1"]')) withReadableSize(e);
      if (!isOwn && fragment.content.querySelector('table')) withFontOfText(fragment.content);
      const inline = 'span,font,a,b,strong,i,em,u,s,sub,sup,code,small,big';
      const before = new Set(document.querySelectorAll('td,th,' + inline)), paper = getComputedStyle(document.body).backgroundColor;
      const hasPaper = [...fragment.content.querySelectorAll('[style]')].some(e => e.style.backgroundColor === paper);
      const cells = document.createElement('template');
      cells.innerHTML = forPage(fragment.innerHTML);
      if (editor.fillCells(cells.content, isOwn)) return;
      if (fragment.content.querySelector('table')) chooseBox();
      editor.step(() => {
        if (isOwn) editor.bringRules?.(fragment.content, copied?.rules || []);
        keepReadable(() => into(fragment.innerHTML, true, isOwn)); // which brings its own looks
        // The engine gives the first and the last line the colour of the page, which lies behind a letter of another one.
        if (!hasPaper) for (const e of document.querySelectorAll(inline)) before.has(e) || !e.style.length || withoutSection(e, paper);
        for (const cell of document.querySelectorAll('td')) before.has(cell) || withRoomInOutlook(cell);
        editor.leaveField();
        const isNew = cell => !!cell && !before.has(cell), {focusNode, focusOffset} = selection();
        const last = [...document.querySelectorAll('table')].findLast(table =>
          isNew(table.querySelector('td,th')) && !isNew(table.parentNode.closest('td,th')) && !editor.isLayout(table));
        if (last && !fragment.content.querySelector('li table')) editor.goOnBelow(last);
        if (last?.contains(focusNode)) selection().setPosition(focusNode, focusOffset);
      });
    },
    InsertHorizontalLine: () => editor.step(() => {
      leaveTable();
      keepFont();
      run('insertHorizontalRule');
      const {focusNode: holder, focusOffset} = selection(), line = holder?.childNodes[focusOffset - 1];
      if (line?.localName !== 'hr') return;
      // Else what is typed would stand beside it, in no looks at all.
      const next = line.nextSibling, text = next?.nodeType === 3 && next.data.trim() ? next : next && textsOf(next)[0];
      text ? selection().setPosition(text, 0) : beginLine(holder, next);
    }),
    InsertLineBreak: () => run('insertLineBreak'),
    InsertParagraph: () => into('<p>&nbsp;</p>'), InsertDivision: () => into('<div>&nbsp;</div>'),
    InsertNoBreakSpace: () => into('&nbsp;'),
    CreateHyperlink: href => {
      const image = editor.pictures.taken();
      editor.step(() => {
        const chosen = [...document.images].filter(each => each === image || selection().containsNode(each));
        if (selection().isCollapsed) keepReadable(() => into(`<a href="${text(href).replace(/"/g, '&quot;')}">${text(href)}</a>`));
        else keepReadable(() => format('createLink', href));
        for (const each of chosen.filter(each => each.isConnected)) { // the engine leaves out what is shown as a block
          const link = each.closest('a') || document.createElement('a');
          link.setAttribute('href', href);
          if (!link.parentNode) each.replaceWith(link), link.append(each);
        }
        if (!image?.isConnected) return;
        image.setAttribute('border', '0');
        editor.pictures.take(image);
      });
    },
    RemoveHyperlink: () => {
      const link = editor.around('a');
      if (link) editor.step(() => link.replaceWith(...link.childNodes));
    },
    // One step: {number: {attribute: value, or null to take it away}}.
    SetAttributes: changes => editor.step(() => {
      for (const [number, values] of Object.entries(changes)) {
        const e = element(+number), wasCentred = e?.localName === 'img' && isCentred(e);
        for (const [name, value] of e ? Object.entries(values) : []) {
          if (name === 'src' && e.localName === 'img' && e.getAttribute('src') !== inPage(name, value ?? '')) forgetSizes(e);
          if (value === null) e.removeAttribute(name);
          else e.setAttribute(name, inPage(name, value));
        }
        if (e?.localName === 'img' && isCentred(e) !== wasCentred) alignAround(e, wasCentred ? '' : 'center');
        if (e?.localName === 'img' && (values.style || values.width)) editor.pictures.holdColumn(e);
      }
    }),
    // The same for what follows from the last change of that element.
    AddAttributes: (number, values) => {
      const e = element(number);
      if (e?.isConnected) editor.follow(e, () => editor.commands.SetAttributes({[number]: values}));
    },
    ReplaceElement: (number, html) => editor.step(() => {
      const e = element(number), parts = document.createRange().createContextualFragment(html);
      if (e?.isConnected) e.replaceWith(parts);
    }),
    SelectElement: number => {
      const e = element(number);
      if (!e) return;
      e.scrollIntoView({block: 'nearest'});
      if (e.localName === 'img') editor.pictures.take(e);
      else selection().selectAllChildren(e);
    },
    CaretToPoint: (x, y) => {
      const range = editor.rangeAt(x, y);
      if (!range) return;
      editor.pictures.take(null);
      selection().removeAllRanges();
      selection().addRange(range);
    },
    // Pictures that have been fetched meanwhile are shown.
    ShowFetched: () => editor.silently(() => {
      for (const image of document.images) if (image.complete && !image.naturalWidth && image.src) image.src = image.src;
    }),
    ShowBorders: on => editor.showBorders(on),
    ShowDetails: on => editor.showDetails(on),
  });

  // A blank or a new line behind a typed address makes a link of it, as a step of its own: who doesn't want it takes it back.
  const addressBefore = ({node, offset}) => {
    const word = node?.nodeType === 3 && !node.parentElement.closest('a') ? node.data.slice(0, offset).split(/\s/).at(-1) : '';
    if (/\{[^}]*$/.test(word)) return ''; // a field with a blank in its name
    const address = /^[("'«„“<[]*((?:https?:\/\/|www\.[^.]+\.)[^"<>]*[^"<>.,;:!?)'»“”\]])/i.exec(word)?.[1] || '';
    const isOpen = address.lastIndexOf('(') > address.lastIndexOf(')');
    return isOpen && word[word.indexOf(address) + address.length] === ')' ? address + ')' : address;
  };
  let typed = ''; // such an address, while what ends it comes in
  document.addEventListener('beforeinput', event => {
    const ends = event.data === ' ' || /^insert(Paragraph|LineBreak)$/.test(event.inputType);
    typed = ends && !event.defaultPrevented && selection().isCollapsed ? addressBefore(place()) : '';
  });
  document.addEventListener('input', () => {
    const address = typed, {focusNode, focusOffset} = selection();
    typed = '';
    if (!address) return;
    const walk = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    const startIn = ({data = ''}) => (text === focusNode ? data.slice(0, focusOffset) : data).lastIndexOf(address);
    let text = walk.currentNode = focusNode;
    while (text && startIn(text) < 0) text = walk.previousNode();
    if (!text) return;
    editor.step(() => keepReadable(() => {
      const word = text.splitText(startIn(text)), link = document.createElement('a');
      word.splitText(address.length);
      link.setAttribute('href', /^www/i.test(address) ? 'https://' + address : address);
      word.replaceWith(link);
      link.append(word);
    }));
  });

  // A key that came before the page heard keys: what it does there.
  const keyInputs = {Enter: 'insertParagraph', Backspace: 'deleteContentBackward', Delete: 'deleteContentForward'};
  const inputCommands = {insertText: 'insertText', insertParagraph: 'insertParagraph', insertLineBreak: 'insertLineBreak',
    deleteContentBackward: 'delete', deleteContentForward: 'forwardDelete'};
  const ways = {ArrowLeft: ['backward', 'character'], ArrowRight: ['forward', 'character'], ArrowUp: ['backward', 'line'],
    ArrowDown: ['forward', 'line'], Home: ['backward', 'lineboundary'], End: ['forward', 'lineboundary']};
  editor.commands.Key = (key, shiftKey, ctrlKey, text) => {
    const at = selection().focusNode, target = (at?.nodeType === 1 ? at : at?.parentElement) || document.body;
    const send = event => target.dispatchEvent(event);
    if (!send(new KeyboardEvent('keydown', {key: key || text, shiftKey, ctrlKey, bubbles: true, cancelable: true}))) return;
    const [way, unit] = ways[key] || [], isToEnd = ctrlKey && unit === 'lineboundary';
    if (way) return selection().modify(shiftKey ? 'extend' : 'move', way, isToEnd ? 'documentboundary' : unit);
    const inputType = text ? 'insertText' : key === 'Enter' && shiftKey ? 'insertLineBreak' : keyInputs[key];
    if (inputType && send(new InputEvent('beforeinput', {inputType, data: text || null, bubbles: true, cancelable: true})))
      document.execCommand(inputCommands[inputType], false, text);
  };

  // {found}: forward or backward from the selection, or from the start.
  editor.find = (wanted, fromStart, backward) => {
    editor.pictures.take(null);
    const s = selection();
    if (fromStart) s.setPosition(document.body, 0);
    return window.find(wanted, false, backward, false, false, false, false);
  };

  // The caret goes to where one can type: comments and hidden text often come first.
  function begin() {
    selection().setPosition(document.body, 0);
    selection().modify('move', 'backward', 'documentboundary');
    editor.goInside(true);
    document.body.focus(); // else keys find nobody until a click
  }

  // `html` begins as the page does, before its first tag.
  editor.showSource = (html, number, map) => {
    const page = new DOMParser().parseFromString(html, 'text/html'), at = scrollY;
    editor.renameFields(page);
    editor.pictures.take(null);
    editor.changeSource(() => {
      while (document.lastChild !== document.documentElement) document.lastChild.remove();
      const behind = [];
      for (let n = page.documentElement.nextSibling; n; n = n.nextSibling) behind.push(n);
      document.documentElement.replaceWith(page.documentElement);
      document.append(...behind);
      document.documentElement.append(editor.overlay);
      begin();
    }, editor.newSource(number, map));
    scrollTo(0, at);
    stateChanged();
  };

  // What the program hears

  let under = null, hovered = ''; // the mouse
  const tellHovered = () => {
    const link = under?.isConnected && under.closest?.('a[href],area[href]'), href = link ? link.getAttribute('href') : '';
    if (href !== hovered) tell('hover', hovered = href);
  };
  editor.onChange = () => {
    tell('edited');
    tellHovered();
    editor.pictures.showHandles(); // none when the picture has gone
    stateChanged();
  };

  document.addEventListener('selectionchange', () => {
    forgetPlace();
    const now = selectedPicture();
    editor.pictures.follow(now);
    stateChanged();
  });
  document.addEventListener('mousedown', event => {
    tell('clicked');
    if (event.target.localName === 'img') event.preventDefault(), window.focus(), editor.pictures.take(event.target), editor.pictures.drag(event);
    else if (event.target !== editor.overlay && editor.pictures.taken()) editor.pictures.take(null);
  });
  // One paragraph, as people see it.
  document.addEventListener('click', event => event.detail > 2 && endWithText());
  // A field is one word: without its braces it would be one for everybody.
  document.addEventListener('dblclick', () => {
    const {anchorNode: text, anchorOffset, focusNode, focusOffset} = selection(), at = Math.min(anchorOffset, focusOffset);
    if (text?.nodeType !== 3 || text !== focusNode) return;
    for (const {0: field, index} of text.data.matchAll(/\{[^{}]+\}/g))
      if (index <= at && at < index + field.length) selection().setBaseAndExtent(text, index, text, index + field.length);
  });
  document.addEventListener('dblclick', event => tell('dblclick', describe(event.target)));
  document.addEventListener('mouseover', event => {
    under = event.target;
    tellHovered();
  });
  document.addEventListener('click', event => event.target.closest?.('a') && event.preventDefault(), true);
  // The program reads the clipboard itself: what comes in has to be cleaned first. The middle button inserts what is marked
  // somewhere, and never what was copied: that may be a password.
  document.addEventListener('mousedown', event => { pasted = event.button === 1 ? 'Marked' : 'Clipboard'; }, true);
  // The engine copies addresses as it reads them: "{Site}" is none for it, and others look different afterwards.
  const written = () => Object.fromEntries([...document.links].map(link => [link.href, link.getAttribute('href')]));
  for (const kind of ['copy', 'cut']) document.addEventListener(kind, () => tell('copied', {links: written(), looks: {section, rules: editor.smallScreenRules?.()}}), true);
  let dragged = {};
  document.addEventListener('dragstart', () => { dragged = written(); }, true);
  document.addEventListener('input', event => {
    if (event.inputType !== 'insertFromDrop') return;
    for (const link of document.links) {
      const own = dragged[link.getAttribute('href')];
      if (own && own !== link.getAttribute('href')) link.setAttribute('href', own);
    }
  }, true);
  document.addEventListener('paste', event => { event.preventDefault(); tell('paste', pasted); }, true);
  // In a cell it has gone on to the next one.
  document.addEventListener('keydown', event => {
    if (event.key !== 'Tab' || event.defaultPrevented || event.ctrlKey || event.altKey || !editor.around('li')) return;
    event.preventDefault();
    editor.commands[event.shiftKey ? 'DecreaseIndentation' : 'IncreaseIndentation']();
  });
  document.addEventListener('keydown', event => {
    const link = event.key === 'Tab' && !event.defaultPrevented && editor.around('a[href]');
    if (!link || event.shiftKey || !isButton(link)) return;
    event.preventDefault(); // the engine would go on beside it
    editor.commands.Key('', false, false, '\u00a0\u00a0');
  });
  document.addEventListener('keydown', event => {
    if (event.key === 'Tab' && event.shiftKey) event.preventDefault(); // the engine would leave the message
    if (event.key === 'F24') return tell('mark', event.shiftKey); // it came behind all that was typed
    const key = event.key.toLowerCase();
    pasted = event.ctrlKey && event.shiftKey && key === 'v' ? 'ClipboardText' : 'Clipboard';
    if (event.ctrlKey && key === 'k') event.preventDefault(); // for links; the engine would delete the rest of the line
    if (!event.ctrlKey || event.altKey || (key !== 'z' && key !== 'y')) return;
    event.preventDefault();
    if (editor.isLeaving) return;
    const undoes = key === 'z' && !event.shiftKey;
    if (!(undoes ? editor.undo() : editor.redo())) tell('return', undoes); // to the page before this one
  });

  // What the page has is being kept: a step that comes now would be lost with it.
  editor.isLeaving = false;
  editor.leave = () => {
    while (editor.redo());
    editor.isLeaving = true;
  };
  editor.stay = () => editor.isLeaving = false;
  document.addEventListener('beforeinput', event => {
    if (!editor.isLeaving) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }, true);

  document.documentElement.append(editor.overlay);
  document.designMode = 'on';
  document.execCommand('styleWithCSS', false, false);
  document.execCommand('defaultParagraphSeparator', false, 'div');
  editor.renameFields(document);
  editor.startHistory();
  begin();
  tell('ready');
})(globalThis.editor ||= {});
