// What goes out of the message into a text for some people, and its place there: no more than was chosen, but links, points of a
// list and rows of a table whole.
(editor => {
  const selection = () => document.getSelection();
  const isSaying = e => /^(img|hr|input)$/.test(e.localName);
  const rangeOf = (from, to = from) => {
    const range = document.createRange();
    range.setStartBefore(from);
    range.setEndAfter(to);
    return range;
  };
  // Somebody will still write in an empty cell or point, but not in the gaps of designs.
  const emptyPlaces = around => [...around.querySelectorAll?.('td,th,li') || []].filter(e =>
    !e.textContent.trim() && !e.querySelector('img,hr,input') && !editor.isGap(e));
  const isWithin = (range, e) => {
    const own = rangeOf(e);
    return range.compareBoundaryPoints(Range.START_TO_START, own) <= 0 && range.compareBoundaryPoints(Range.END_TO_END, own) >= 0;
  };
  const saysNothing = range => {
    if (range.toString().trim() || [...range.cloneContents().querySelectorAll('*')].some(isSaying)) return false;
    return !emptyPlaces(range.commonAncestorContainer).some(e => isWithin(range, e));
  };

  // Who chooses all that a link says means the link, and the button or box that holds nothing else.
  const wholeLink = range => {
    const says = e => e.textContent.trim() + '|' + e.querySelectorAll('img').length;
    const [first, last] = [range.startContainer, range.endContainer].map(node => (node.closest ? node : node.parentElement).closest('a'));
    const link = first || last;
    if (!link || (first && last && first !== last) || says(link) !== says({textContent: range.toString(), querySelectorAll: name => range.cloneContents().querySelectorAll(name)})) return null;
    let whole = link;
    for (let e = link.parentElement; e && e !== document.body && says(e) === says(link) && !emptyPlaces(e).length; e = e.parentElement)
      if (e.localName === 'table') whole = e;
    return [whole];
  };

  // The first and the last word or picture.
  function ends(range) {
    const walk = document.createTreeWalker(range.commonAncestorContainer, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT), all = [];
    const chosen = n => n.data.slice(n === range.startContainer ? range.startOffset : 0, n === range.endContainer ? range.endOffset : n.length);
    for (let n; n = walk.nextNode();) if (range.intersectsNode(n) && (n.nodeType === 3 ? chosen(n).trim() : isSaying(n))) all.push(n);
    return all.length ? [all[0], all.at(-1)] : null;
  }

  // A section of the letter: it comes apart between its paragraphs.
  const isSection = row => row.cells.length === 1 && [...row.cells[0].children].some(e => editor.blockOf(e) === e);

  // Those that the selection cuts out of several paragraphs; none within one.
  function severalBlocks(range) {
    const [first, last] = ends(range) || [];
    if (!first) return null;
    const block = editor.blockOf(first.parentNode);
    if (block === editor.blockOf(last.parentNode)) {
      if (!block.contains(range.startContainer)) range.setStart(first, 0), selection().setBaseAndExtent(first, 0, range.endContainer, range.endOffset);
      return null;
    }
    const common = range.commonAncestorContainer;
    for (const end of [first, last]) {
      let row = null;
      for (let e = end; e !== common.parentNode; e = e.parentNode) if (e.localName === 'tr' && !isSection(e)) row = e;
      const rows = row && rangeOf(editor.rowsWith(row)[0], editor.rowsWith(row).at(-1));
      if (rows && rows.compareBoundaryPoints(Range.START_TO_START, range) < 0) range.setStart(rows.startContainer, rows.startOffset);
      if (rows && rows.compareBoundaryPoints(Range.END_TO_END, range) > 0) range.setEnd(rows.endContainer, rows.endOffset);
    }
    // An element goes with all that it says.
    const around = range.commonAncestorContainer, beside = document.createRange();
    for (let e = range.startContainer; e !== around; e = e.parentNode) {
      beside.setStart(e, 0), beside.setEnd(range.startContainer, range.startOffset);
      if (!saysNothing(beside)) break;
      range.setStartBefore(e);
    }
    for (let e = range.endContainer; e !== around; e = e.parentNode) {
      beside.selectNodeContents(e), beside.setStart(range.endContainer, range.endOffset);
      if (!saysNothing(beside)) break;
      range.setEndAfter(e);
    }
    const table = /^(table|tbody|thead|tfoot)$/.test(range.commonAncestorContainer.localName) && range.commonAncestorContainer.closest('table');
    if (!table) return range;
    const [before, behind] = [rangeOf(table), rangeOf(table)];
    before.setEnd(range.startContainer, range.startOffset);
    behind.setStart(range.endContainer, range.endOffset);
    return saysNothing(before) && saysNothing(behind) ? rangeOf(table) : range;
  }

  // As a range, or none when words of one paragraph are chosen.
  function chosenParts() {
    editor.endWithText();
    if (!selection().rangeCount || selection().isCollapsed) return null;
    const range = selection().getRangeAt(0).cloneRange(), whole = editor.chosenPoints() || wholeLink(range);
    return whole ? rangeOf(whole[0], whole.at(-1)) : severalBlocks(range);
  }

  // From within one paragraph into another of its kind: what is left of both is one, and the text stands in it as lines.
  function cutParagraphs() {
    if (!selection().rangeCount || selection().isCollapsed || editor.chosenPoints()) return null;
    const range = selection().getRangeAt(0).cloneRange(), found = ends(range);
    if (!found) return null;
    const [first, last] = found.map(end => editor.blockOf(end.parentNode));
    const look = e => [e.localName, e.className, e.getAttribute('style'), e.getAttribute('align')].join('|');
    const isAlike = e => /^(p|div)$/.test(e.localName) && look(e) === look(first) && ![...e.children].some(c => editor.blockOf(c) === c);
    if (first === last || first.parentNode !== last.parentNode) return null;
    for (let e = first; e !== last.nextElementSibling; e = e.nextElementSibling) if (!e || !isAlike(e)) return null;
    if (!first.contains(range.startContainer)) range.setStart(first, 0);
    if (!last.contains(range.endContainer)) range.setEnd(last, last.childNodes.length);
    const [before, behind] = [document.createRange(), document.createRange()];
    before.setStart(first, 0), before.setEnd(range.startContainer, range.startOffset);
    behind.setStart(range.endContainer, range.endOffset), behind.setEnd(last, last.childNodes.length);
    return saysNothing(before) && saysNothing(behind) ? null : {range, first, last};
  }

  // {html, isMore: than was chosen}
  editor.partsForSome = () => {
    const cut = cutParagraphs();
    if (cut) {
      const {marginTop, marginBottom} = getComputedStyle(cut.first), isApart = parseFloat(marginTop) + parseFloat(marginBottom) > 0;
      const html = [...cut.range.cloneContents().children].map(e => e.innerHTML).join(isApart ? '<br><br>' : '<br>');
      return {html, isMore: false};
    }
    const chosen = selection().getRangeAt(0).cloneRange(), parts = chosenParts();
    if (!parts) return null;
    const says = range => range.toString().replace(/\s+/g, '') + '|' + range.cloneContents().querySelectorAll('img').length;
    const holder = document.createElement('template'), {startContainer, endContainer, commonAncestorContainer: around} = parts;
    holder.content.append(parts.cloneContents());
    // Where a section comes apart there is no room around it.
    const depth = node => node === around ? 0 : 1 + depth(node.parentNode);
    for (const [end, child, side] of [[startContainer, 'firstChild', 'paddingTop'], [endContainer, 'lastChild', 'paddingBottom']])
      for (let n = depth(end), part = holder.content[child]; n > 0 && part; --n, part = part[child])
        if (/^(td|th)$/.test(part.localName)) part.style[side] = '0';
    return {html: holder.innerHTML, isMore: says(parts) !== says(chosen)};
  };

  // The place of the text is between what is left.
  editor.replaceParts = field => {
    const cut = cutParagraphs(), text = document.createTextNode(field);
    if (cut) {
      cut.range.deleteContents();
      cut.first.append(text, ...cut.last.childNodes);
      cut.last.remove();
      selection().collapse(text, field.length);
      return true;
    }
    const parts = chosenParts();
    if (!parts) return false;
    parts.deleteContents();
    const {startContainer: holder, startOffset} = parts, next = holder.childNodes[startOffset] || null;
    if (!/^(table|tbody|thead|tfoot)$/.test(holder.localName)) {
      const place = document.createTextNode(field);
      parts.insertNode(place);
      selection().collapse(place, field.length);
      return true;
    }
    const place = editor.rowOfField(field);
    holder.insertBefore(place, next);
    editor.goBeside(place);
    return true;
  };
})(globalThis.editor ||= {});
