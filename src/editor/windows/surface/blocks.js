// Lists and indentation. The engine's own commands put lists inside paragraphs, which no reader of HTML accepts, and break
// the blocks around them apart; these touch only the paragraphs that are selected.
(editor => {
  const Step = 40; // pixels
  const isBlock = node => node.nodeType === 1 &&
    /^(address|article|blockquote|body|center|dd|div|dl|dt|fieldset|form|h[1-6]|header|footer|hr|li|main|ol|p|pre|section|table|tbody|td|tfoot|th|thead|tr|ul)$/
      .test(node.localName);
  const isParagraph = node => /^(p|div|h[1-6]|li|pre|address|dd|dt|center)$/.test(node.localName);

  function blockOf(node) {
    while (node && !isBlock(node)) node = node.parentNode;
    return node;
  }

  // The paragraph that holds the node. A line that stands bare in a cell or between others gets one of its own.
  function paragraphOf(node) {
    const block = blockOf(node);
    if (isParagraph(block) && ![...block.children].some(isBlock)) return block;
    if (node === block || /^(ul|ol)$/.test(block.localName)) return null; // a field that stands for points
    while (node.parentNode !== block) node = node.parentNode;
    const ends = n => !n || isBlock(n) || n.nodeName === 'BR';
    const line = [node];
    for (let n = node; !ends(n.previousSibling);) line.unshift(n = n.previousSibling);
    for (let n = node; !ends(n) && n.nextSibling && !isBlock(n.nextSibling);) line.push(n = n.nextSibling);
    const paragraph = document.createElement('div');
    line[0].before(paragraph);
    paragraph.append(...line);
    return paragraph;
  }

  editor.blockOf = blockOf;
  editor.paragraphOf = paragraphOf;

  function selected() {
    const range = document.getSelection().getRangeAt(0), found = new Set();
    const root = range.commonAncestorContainer;
    const nodes = [];
    if (root.nodeType === 1 && !range.collapsed) {
      const walk = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
      while (walk.nextNode()) {
        const n = walk.currentNode;
        if (range.intersectsNode(n) && (n.nodeType === 3 ? n.data.trim() : /^(img|br)$/.test(n.localName))) nodes.push(n);
      }
    }
    if (!nodes.length) nodes.push(root.nodeType === 1 ? root.childNodes[range.startOffset] || root.lastChild || root : root);
    for (const node of nodes) {
      const paragraph = paragraphOf(node);
      if (paragraph) found.add(paragraph.closest('li') || paragraph);
    }
    return [...found];
  }

  // The nodes of the selection only move, or get another name: it is put back where it was.
  const keepingSelection = run => editor.step(() => {
    const s = document.getSelection();
    if (!s.rangeCount) return;
    const [a, ao, f, fo] = [s.anchorNode, s.anchorOffset, s.focusNode, s.focusOffset];
    run(selected());
    const [from, to] = [a, f].map(node => {
      while (renamed.has(node)) node = renamed.get(node);
      return node;
    });
    if (from.isConnected && to.isConnected)
      s.setBaseAndExtent(from, Math.min(ao, from.data?.length ?? from.childNodes.length),
        to, Math.min(fo, to.data?.length ?? to.childNodes.length));
  });

  const renamed = new WeakMap();
  function rename(element, name) {
    const other = document.createElement(name);
    renamed.set(element, other);
    for (const {name: key, value} of element.attributes) other.setAttribute(key, value);
    other.append(...element.childNodes);
    element.replaceWith(other);
    return other;
  }

  function intoList(paragraph, name) {
    const before = paragraph.previousElementSibling;
    const isNext = before && before.localName === name && !textBetween(before, paragraph);
    const list = isNext ? before : document.createElement(name);
    if (!isNext) paragraph.before(list);
    if (/^h[1-6]$/.test(paragraph.localName)) { // stays what it is
      const item = document.createElement('li');
      paragraph.before(item);
      item.append(paragraph);
      list.append(item);
    } else list.append(rename(paragraph, 'li'));
  }

  function textBetween(a, b) {
    for (let n = a.nextSibling; n && n !== b; n = n.nextSibling) if (n.nodeType === 3 && n.data.trim()) return true;
    return false;
  }

  // What follows the item in its list becomes a list of its own.
  function splitAfter(item) {
    const list = item.parentNode, rest = [];
    for (let n = item.nextSibling; n; n = n.nextSibling) rest.push(n);
    if (rest.some(n => n.nodeType === 1 || n.textContent.trim())) {
      const other = list.cloneNode(false);
      other.removeAttribute('id');
      other.append(...rest);
      list.after(other);
    }
    return list;
  }

  function outOfList(item) {
    const list = splitAfter(item), outer = list.parentNode;
    if (outer.localName === 'li') { // one level up
      const rest = list.nextElementSibling;
      outer.after(item);
      if (rest?.localName === list.localName) item.append(rest);
    } else if ([...item.children].some(isBlock)) {
      list.after(...item.childNodes);
      item.remove();
    } else {
      const {fontFamily, fontSize, color} = getComputedStyle(item), looks = {fontFamily, fontSize, color}, line = rename(item, 'div');
      list.after(line);
      for (const name in looks) if (getComputedStyle(line)[name] !== looks[name]) line.style[name] = looks[name];
    }
    if (!list.querySelector('li') && !list.textContent.trim()) list.remove();
  }

  const toggle = name => () => editor.step(() => {
    editor.beginText?.();
    keepingSelection(paragraphs => {
      const items = paragraphs.filter(p => p.localName === 'li');
      if (items.length < paragraphs.length)
        for (const p of paragraphs) p.localName === 'li' || intoList(p, name);
      else if (items.every(item => item.parentNode.localName === name)) items.forEach(outOfList);
      else for (const list of new Set(items.map(item => item.parentNode))) list.localName === name || rename(list, name);
    });
  });

  function deeper(item) {
    const before = item.previousElementSibling;
    if (!before || textBetween(before, item)) return;
    const list = before.lastElementChild?.localName === item.parentNode.localName
      ? before.lastElementChild : document.createElement(item.parentNode.localName);
    before.append(list);
    list.append(item);
  }

  function indent(paragraph, by) {
    const quote = by < 0 && !parseFloat(paragraph.style.marginLeft) && paragraph.parentNode.closest('blockquote');
    if (quote) return quote.replaceWith(...quote.childNodes);
    const left = Math.max(0, (parseFloat(paragraph.style.marginLeft) || 0) + by);
    paragraph.style.marginLeft = left ? left + 'px' : '';
    if (!paragraph.getAttribute('style')) paragraph.removeAttribute('style');
  }

  // Office programs put a paragraph into each point.
  const withPoints = paragraphs => new Set(paragraphs.map(p => p.parentNode.localName === 'li' ? p.parentNode : p));

  // Who chooses words of several points means these whole, and of one point all that it says. None: other words are chosen, too.
  editor.chosenPoints = () => {
    const selection = document.getSelection();
    if (!selection.rangeCount || selection.isCollapsed) return null;
    const range = selection.getRangeAt(0), points = new Set();
    const chosen = node => node.nodeType === 3
      ? node.data.slice(node === range.startContainer ? range.startOffset : 0, node === range.endContainer ? range.endOffset : node.length).trim()
      : node.localName;
    const wordsIn = root => {
      const walk = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT), words = [];
      for (let n; n = walk.nextNode();) if (n.nodeType === 3 ? n.data.trim() : n.localName === 'img') words.push(n);
      return words;
    };
    for (const node of wordsIn(document.body))
      if (range.intersectsNode(node) && chosen(node)) points.add(node.parentElement.closest('li'));
    if (!points.size || points.has(null)) return null;
    const outer = [...points].filter(point => !points.has(point.parentElement.closest('li'))), list = outer[0].parentNode;
    const isAll = node => range.intersectsNode(node) && chosen(node) === (node.data?.trim() ?? node.localName);
    if (outer.some(point => point.parentNode !== list) || (outer.length === 1 && !wordsIn(outer[0]).every(isAll))) return null;
    // No field beside them, nor a point that is still empty.
    const isWhole = [...list.childNodes].every(node => outer.includes(node) || (node.localName !== 'li' && !node.textContent.trim()));
    return isWhole ? [list] : outer;
  };

  // The engine leaves points of a list empty that have line ends between their tags, as office programs write them.
  editor.touchedPoints = () => {
    const selection = document.getSelection();
    return selection.isCollapsed ? [] : [...document.querySelectorAll('li')].filter(point => selection.containsNode(point, true));
  };
  editor.removeEmpty = points => {
    const isEmpty = e => e.isConnected && !e.textContent.trim() && !e.querySelector('img,hr,input');
    for (const point of points.reverse()) {
      const list = point.parentNode;
      if (isEmpty(point)) point.remove();
      if (list && isEmpty(list)) list.remove();
    }
  };

  // A field that stands for points of a list is no point, and looks that it gets here reach none.
  const isOfFields = node => /^\s*(\{[^{}]*\}\s*)+$/.test(node.textContent);
  editor.fieldsOfLists = () => [...document.querySelectorAll('ul,ol')].flatMap(list =>
    [...list.childNodes].filter(node => node.nodeType === 3 && isOfFields(node)));
  editor.keepFieldsOfLists = () => {
    const s = document.getSelection(), {anchorNode, anchorOffset, focusNode, focusOffset} = s;
    const around = () => [...document.querySelectorAll(':is(ul,ol) > :is(b,i,u,font,span,strong,em)')].filter(isOfFields);
    for (let found = around(); found.length; found = around()) for (const e of found) e.replaceWith(...e.childNodes);
    if (anchorNode?.isConnected && focusNode.isConnected && (s.anchorNode !== anchorNode || s.focusNode !== focusNode))
      s.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
  };

  // Beside a field that stands for points of a list one goes on with a point of one's own, which looks like those.
  function pointLike(like) {
    const copy = e => {
      const other = e.cloneNode(false);
      for (const name of ['id', 'value']) other.removeAttribute(name);
      return other;
    };
    const point = like ? copy(like) : document.createElement('li'), says = like?.textContent.trim();
    let inner = point;
    for (let e = like; says && (e = [...e.children].find(child => child.textContent.trim() === says)) && !/^(a|ul|ol|table)$/.test(e.localName);)
      inner = inner.appendChild(copy(e));
    inner.append(document.createElement('br'));
    return {point, inner};
  }
  editor.beginPoint = () => {
    const {focusNode: field, focusOffset, isCollapsed} = document.getSelection();
    if (!isCollapsed || field?.nodeType !== 3 || !/^(ul|ol)$/.test(field.parentNode.localName)) return false;
    const {previousElementSibling: before, nextElementSibling: behind} = field;
    const {point, inner} = pointLike([before, behind].find(e => e?.localName === 'li'));
    if (field.data.slice(0, focusOffset).trim()) field.after(point);
    else field.before(point);
    document.getSelection().setPosition(inner, 0);
    return true;
  };

  Object.assign(editor.commands ||= {}, {
    ToggleNumbering: toggle('ol'), ToggleBullets: toggle('ul'),
    IncreaseIndentation: () => keepingSelection(all => withPoints(all).forEach(p => p.localName === 'li' ? deeper(p) : indent(p, Step))),
    DecreaseIndentation: () => keepingSelection(all => withPoints(all).forEach(p => p.localName === 'li' ? outOfList(p) : indent(p, -Step))),
  });
})(globalThis.editor ||= {});
