// What happened to the page, as steps that can be taken back. The engine's own undo knows nothing of changes that scripts
// make, so this one records the mutations themselves, whoever makes them: keys, commands or the program.
(editor => {
  const LongestPause = 1000, MostSteps = 1000;
  const undone = [], done = [];
  let step = null, lastInput = '', lastTime = 0, depth = 0;
  editor.overlay = null; // handles and the like: no part of the message
  editor.onChange = () => {};

  const observer = new MutationObserver(records => record(records));

  function selection() {
    const s = document.getSelection();
    return s.anchorNode && {a: s.anchorNode, ao: s.anchorOffset, f: s.focusNode, fo: s.focusOffset};
  }

  function select(saved) {
    if (!saved || !saved.a.isConnected || !saved.f.isConnected) return;
    const end = node => node.nodeType === Node.TEXT_NODE ? node.data.length : node.childNodes.length;
    document.getSelection().setBaseAndExtent(saved.a, Math.min(saved.ao, end(saved.a)),
                                             saved.f, Math.min(saved.fo, end(saved.f)));
  }

  // A record tells only the old value; the new one is the old one of the next record for that text or attribute.
  function changesOf(records) {
    const later = new Map(), changes = [];
    for (const r of [...records].reverse()) {
      if (r.target === editor.overlay) continue;
      if (r.type === 'childList') {
        const own = list => [...list].filter(node => node !== editor.overlay);
        const added = own(r.addedNodes), removed = own(r.removedNodes);
        if (added.length || removed.length)
          changes.push({node: r.target, added, removed, next: r.nextSibling, previous: r.previousSibling});
        continue;
      }
      const name = r.type === 'attributes' ? r.attributeName : '';
      const known = later.get(r.target) || later.set(r.target, new Map()).get(r.target);
      const now = known.has(name) ? known.get(name) : name ? r.target.getAttribute(name) : r.target.data;
      known.set(name, r.oldValue);
      if (now !== r.oldValue) changes.push({node: r.target, name, old: r.oldValue, now});
    }
    return changes.reverse();
  }

  function record(records, silent) {
    const changes = changesOf(records);
    if (!changes.length) return;
    editor.track(changes);
    if (!silent) {
      step ||= {changes: [], before: editor.lastSelection || selection()};
      step.changes.push(...changes);
      undone.length = 0;
    }
    editor.onChange();
  }

  const flush = silent => record(observer.takeRecords(), silent);

  function close() {
    flush();
    lastInput = '';
    if (!step) return;
    step.after = selection();
    done.push(step);
    if (done.length > MostSteps) done.shift();
    step = null;
  }

  function set(change, value) {
    if (!change.name) change.node.data = value;
    else if (value === null) change.node.removeAttribute(change.name);
    else change.node.setAttribute(change.name, value);
  }

  function replace(change, out, back) {
    for (const node of out) if (node.parentNode === change.node) node.remove();
    const {next, previous} = change;
    const before = next && next.parentNode === change.node ? next
                 : previous && previous.parentNode === change.node ? previous.nextSibling : null;
    for (const node of back) change.node.insertBefore(node, before);
  }

  const back = c => c.added ? replace(c, c.added, c.removed) : set(c, c.old);
  const forth = c => c.added ? replace(c, c.removed, c.added) : set(c, c.now);

  editor.undo = () => {
    close();
    const last = done.pop();
    if (!last) return false;
    for (let i = last.changes.length - 1; i >= 0; --i) back(last.changes[i]);
    flush(true);
    undone.push(last);
    select(last.before);
    return true;
  };

  editor.redo = () => {
    close();
    const next = undone.pop();
    if (!next) return false;
    next.changes.forEach(forth);
    flush(true);
    done.push(next);
    select(next.after);
    return true;
  };

  editor.canUndo = () => done.length > 0 || !!step;
  editor.canRedo = () => undone.length > 0;

  // All that `run` changes is one step; steps inside it belong to it.
  editor.step = run => {
    if (!depth) {
      close();
      editor.lastSelection = selection();
    }
    ++depth;
    try {
      return run();
    } finally {
      if (!--depth) close();
    }
  };

  // Changes that are nobody's edit, such as a picture shown anew.
  editor.silently = run => {
    flush();
    run();
    observer.takeRecords();
  };

  // Typing without a pause is one step, so is deleting; each other input is one of its own.
  document.addEventListener('beforeinput', event => {
    if (event.inputType === 'historyUndo' || event.inputType === 'historyRedo') {
      event.preventDefault();
      return event.inputType === 'historyUndo' ? editor.undo() : editor.redo();
    }
    flush();
    const now = performance.now();
    const kind = event.inputType.replace('insertCompositionText', 'insertText').replace('insertFromDrop', 'deleteByDrag');
    const goesOn = /^(insertText|delete(Content|ByDrag|Word))/.test(kind);
    if (!depth && (kind !== lastInput || !goesOn || now - lastTime > LongestPause)) {
      close();
      editor.lastSelection = selection();
    }
    lastInput = kind;
    lastTime = now;
  }, true);
  // Another place begins another step.
  for (const type of ['mousedown', 'keydown'])
    document.addEventListener(type, event => {
      if (type === 'mousedown' || /^(Arrow|Home|End|Page)/.test(event.key)) close();
    }, true);

  editor.startHistory = () => observer.observe(document, {childList: true, subtree: true, characterData: true,
    characterDataOldValue: true, attributes: true, attributeOldValue: true});
  editor.flush = flush;
})(globalThis.editor ||= {});
