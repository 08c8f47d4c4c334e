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

  // What changed and then had its old value again in the same moment is no change.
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
      if (now !== r.oldValue) changes.push({node: r.target, name, old: r.oldValue});
    }
    return changes.reverse();
  }

  function record(records) {
    const changes = changesOf(records);
    if (!changes.length) return;
    editor.track(changes);
    step ||= {changes: [], before: editor.lastSelection || selection()};
    step.changes.push(...changes);
    step.removes ||= changes.some(change => change.removed?.length);
    step.isNew = true;
    undone.length = 0;
    editor.onChange();
  }

  const flush = () => record(observer.takeRecords());

  // What follows from the changes in parts that nobody sees belongs to the same step.
  function settle() {
    flush();
    if (!step?.isNew) return;
    editor.mendFields();
    editor.followTwins(step.removes);
    flush();
    step.removes = step.isNew = false;
  }

  function close() {
    settle();
    lastInput = '';
    if (!step) return;
    step.after = selection();
    done.push(step);
    if (done.length > MostSteps) done.shift();
    step = null;
  }

  function takeBack(change) {
    const {node, name, old, added, removed, next, previous} = change;
    if (!added) return !name ? node.data = old : old === null ? node.removeAttribute(name) : node.setAttribute(name, old);
    for (const child of added) if (child.parentNode === node) child.remove();
    const before = next && next.parentNode === node ? next
                 : previous && previous.parentNode === node ? previous.nextSibling : null;
    for (const child of removed) node.insertBefore(child, before);
  }

  // Taking back is a change like any other, which can be taken back itself. So nothing gets lost that the first record couldn't
  // know, such as what was put into an element before that came into the page.
  function move(from, to, place) {
    close();
    const last = from.pop();
    if (!last) return false;
    for (let i = last.changes.length - 1; i >= 0; --i) takeBack(last.changes[i]);
    const changes = changesOf(observer.takeRecords()), source = last.source && editor.source();
    if (source) editor.useSource(last.source), document.documentElement.append(editor.overlay);
    else editor.track(changes);
    to.push({...last, changes, source});
    select(last[place]);
    editor.reveal();
    editor.rememberTwins();
    editor.onChange();
    return true;
  }

  editor.undo = () => move(done, undone, 'before');
  editor.redo = () => move(undone, done, 'after');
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

  // The page of another source, which was changed elsewhere, is a step too.
  editor.changeSource = (run, source) => {
    close();
    const before = selection(), old = editor.source();
    run();
    done.push({changes: changesOf(observer.takeRecords()), before, after: selection(), source: old});
    undone.length = 0;
    editor.useSource(source);
    editor.rememberTwins();
  };

  // What follows from the last step, such as the file that fits a picture's new size, belongs to it: both are taken back
  // together. After other steps it is one of its own.
  editor.follow = (node, run) => {
    close();
    const last = done[done.length - 1];
    const belongs = last?.changes.some(({node: changed, added}) => changed === node || added?.some(part => part.contains(node)));
    editor.step(run);
    if (!belongs || done[done.length - 1] === last) return;
    const added = done.pop();
    last.changes.push(...added.changes);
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
      if (type === 'mousedown' || /^(Arrow|Home|End|Page|Tab)/.test(event.key)) close();
    }, true);

  editor.startHistory = () => {
    editor.rememberTwins();
    observer.observe(document, {childList: true, subtree: true, characterData: true, characterDataOldValue: true,
      attributes: true, attributeOldValue: true});
  };
  editor.beginStep = () => {
    close();
    editor.lastSelection = selection();
  };
  editor.flush = flush;
  editor.settle = settle;
})(globalThis.editor ||= {});
