// Misspelt words of the page. They are underlined by a highlight of the engine, so that nothing of it is in the page; which
// words are wrong tells the program, which gets texts in pieces that no word spans. Only what is in sight is
// looked at, after a pause, and only what has changed is sent.
(editor => {
  if (!globalThis.Highlight) return; // an engine without them shows none
  const Pause = 400, Most = 5000; // milliseconds; pieces at once
  const None = /^(style|script|title|textarea|select|noscript|xmp|iframe|object|svg|math|head|template)$/;
  const Inline = /^(a|abbr|acronym|b|bdo|big|cite|code|del|dfn|em|font|i|ins|kbd|label|mark|nobr|o:p|q|s|samp|small|span|strike|strong|sub|sup|tt|u|var|wbr)$/;
  const highlight = new Highlight();
  CSS.highlights.set('spelling', highlight);

  let shown = new Map();    // first text -> {texts, text, marks} of each piece in sight
  const waiting = new Map(); // by the number that the program answers with
  let all = [];              // the pieces of the whole page, as it was read last
  let last = 0, changed = 0, told = false, held = null, chosen = null;

  const textOf = texts => texts.map(node => node.data).join('');
  const caret = () => {
    const s = document.getSelection();
    return s.rangeCount && s.isCollapsed ? s : null;
  };
  // `at` stands in it or at its end: a word that is just being written.
  const touches = (range, at) => at && range.isPointInRange(at.focusNode, at.focusOffset) &&
    !(range.startContainer === at.focusNode && range.startOffset === at.focusOffset);

  function pieces(inSight) {
    const found = [];
    let texts = [];
    const end = () => {
      if (texts.length) found.push(texts);
      texts = [];
    };
    const isAway = e => {
      const box = e.getBoundingClientRect();
      return box.height > 0 && (box.bottom < -innerHeight / 2 || box.top > innerHeight * 1.5);
    };
    const visit = parent => {
      for (let node = parent.firstChild; node && found.length < Most; node = node.nextSibling) {
        if (node.nodeType === 3) {
          if (node.data) texts.push(node);
        } else if (node.nodeType === 1 && node !== editor.overlay) {
          const isInline = Inline.test(node.localName);
          if (!isInline) end();
          if (!None.test(node.localName) && (isInline || !inSight || !isAway(node))) visit(node);
          if (!isInline) end();
        }
      }
    };
    if (document.body) visit(document.body);
    end();
    return found.filter(texts => texts.some(node => /\S/.test(node.data)));
  }

  function rangeOf(texts, from, to) {
    const range = new Range(), place = (at, isEnd) => {
      for (const node of texts) {
        if (at < node.length || (isEnd && at === node.length)) return [node, at];
        at -= node.length;
      }
      const final = texts[texts.length - 1];
      return [final, final.length];
    };
    range.setStart(...place(from, false));
    range.setEnd(...place(to, true));
    return range;
  }

  const drop = piece => {
    for (const mark of piece.marks) highlight.delete(mark.range);
    if (piece.marks.includes(held)) held = null;
  };

  // [[number, text], ...] of what has to be checked; null while the person goes on writing.
  const take = () => {
    if (performance.now() - changed < Pause) return null;
    told = false;
    const now = new Map(), wanted = [];
    for (const texts of pieces(true)) {
      const text = textOf(texts), known = shown.get(texts[0]);
      if (known && known.text === text && known.texts.length === texts.length) {
        now.set(texts[0], known);
        continue;
      }
      const piece = {texts, text, marks: known ? known.marks : []};
      now.set(texts[0], piece);
      waiting.set(++last, piece);
      wanted.push([last, text]);
    }
    for (const [first, piece] of shown) if (!now.has(first)) drop(piece);
    shown = now;
    return JSON.stringify(wanted);
  };

  // [[number, [[from, to, word, is repeated], ...]], ...]
  const mark = answers => {
    for (const [number, mistakes] of answers) {
      const piece = waiting.get(number);
      waiting.delete(number);
      if (!piece || shown.get(piece.texts[0]) !== piece || textOf(piece.texts) !== piece.text) continue;
      drop(piece);
      piece.marks = mistakes.map(([from, to, word, repeated]) => ({range: rangeOf(piece.texts, from, to), word, repeated}));
      for (const m of piece.marks)
        if (touches(m.range, caret())) held = m;
        else highlight.add(m.range);
    }
  };

  const marks = () => [...shown.values()].flatMap(piece => piece.marks);
  const wake = () => {
    changed = performance.now();
    if (!told) editor.tell('unspelled');
    told = true;
  };

  function replace(range, by) {
    const texts = [];
    const walk = document.createTreeWalker(range.commonAncestorContainer, NodeFilter.SHOW_TEXT);
    for (let node = walk.currentNode.nodeType === 3 ? walk.currentNode : walk.nextNode(); node; node = walk.nextNode())
      if (range.intersectsNode(node)) texts.push(node);
    const {startContainer, startOffset, endContainer, endOffset} = range;
    editor.step(() => {
      texts.forEach((node, i) => {
        const from = node === startContainer ? startOffset : 0, to = node === endContainer ? endOffset : node.length;
        node.replaceData(from, to - from, i ? '' : by); // tags in the word stay where they are
      });
    });
  }

  const showRange = range => {
    const box = range.getBoundingClientRect();
    if (box.top < 0 || box.bottom > innerHeight / 3) scrollBy(0, box.top - innerHeight / 6); // the dialog is below
    document.getSelection().setBaseAndExtent(range.startContainer, range.startOffset, range.endContainer, range.endOffset);
    const {left, top, width, height} = range.getBoundingClientRect();
    return [left, top, width, height];
  };

  editor.spelling = {
    take, mark,
    again: isOn => { // other words are right now; the underlines stay until these are known
      for (const piece of shown.values()) {
        if (!isOn) drop(piece);
        piece.text = null;
      }
      changed = 0;
    },
    read: () => {
      all = pieces(false);
      return JSON.stringify(all.map(textOf));
    },
    select: (piece, from, to) => showRange(rangeOf(all[piece], from, to)),
  };
  editor.commands = Object.assign(editor.commands || {}, {
    // One step: [[piece, from, to, by], ...], each with the places that the ones before leave.
    ReplaceInText: places => editor.step(() => {
      for (const [piece, from, to, by] of places) replace(rangeOf(all[piece], from, to), by);
    }),
    ReplaceMisspelt: by => chosen && replace(chosen.range, by),
    // The word that was just written, if it still stands there.
    Correct: (wrong, right) => {
      const {node, end} = editor.spelling.typed || {}, from = end - wrong.length;
      if (!node?.isConnected || node.data.slice(from, end) !== wrong) return;
      editor.step(() => node.replaceData(from, wrong.length, right));
    },
  });

  new MutationObserver(wake).observe(document, {childList: true, subtree: true, characterData: true});
  for (const type of ['scroll', 'resize']) addEventListener(type, wake, true);

  document.addEventListener('selectionchange', () => {
    if (!held || touches(held.range, caret())) return;
    if (!held.range.collapsed) highlight.add(held.range);
    held = null;
  });
  // A word that is being changed isn't known to be wrong any more.
  document.addEventListener('input', () => {
    const at = caret();
    if (at) for (const range of highlight) if (touches(range, at)) highlight.delete(range);
  });
  document.addEventListener('beforeinput', event => {
    const ends = /^insert(Paragraph|LineBreak)$/.test(event.inputType) ||
      (event.inputType === 'insertText' && /^[\s.,;:!?)\u00a0]$/.test(event.data || ''));
    const at = ends && caret();
    if (!at || at.focusNode.nodeType !== 3) return;
    const word = /(?:^|[\s("\u00ab\u201c\u201e>])([\p{L}\p{M}'\u2019-]+)$/u.exec(at.focusNode.data.slice(Math.max(0, at.focusOffset - 60), at.focusOffset));
    if (!word) return;
    editor.spelling.typed = {node: at.focusNode, end: at.focusOffset};
    editor.tell('typed', word[1]);
  }, true);
  // The pop-up menu begins with suggestions for the word that it is opened on.
  document.addEventListener('contextmenu', event => {
    const at = event.button === 2 ? document.caretRangeFromPoint(event.clientX, event.clientY) : document.getSelection().getRangeAt(0);
    chosen = at && marks().find(m => !m.range.collapsed && m.range.isPointInRange(at.startContainer, at.startOffset)) || null;
    editor.tell('misspelt', chosen && {word: chosen.word, repeated: chosen.repeated});
  }, true);
})(globalThis.editor ||= {});
