// Tells where the page differs from the source that it was loaded from, in that source's own parts ("tokens": tags,
// texts, comments). What nobody touched is named by its place there, so it keeps every byte.
//
// To find the places the source is parsed a second time, aside, with its parts numbered: an attribute in each opening
// tag, a comment before each text, comment and closing tag. Both trees are then walked in step. Until somebody
// edits, none of this happens.
(editor => {
  const Mark = 'data-token-4a7', Sign = '\u0001';
  const Void = /^(area|base|basefont|bgsound|br|col|embed|frame|hr|img|input|link|meta|param|source|track|wbr)$/;
  const Raw = /^(style|script|xmp|iframe|noembed|noframes|plaintext)$/;
  const TextOnly = /^(title|textarea|style|script|xmp|iframe|noembed|noframes|plaintext)$/;
  const FirstText = /^(title|textarea|style|script|xmp|iframe|noembed|noframes|plaintext|pre|listing)$/;
  // The nodes that were changed since the page was loaded, as they were then.
  let texts = new Map(), attributes = new Map(), children = new Map();
  let places = null; // node -> {a, z: its tokens from a to before z, s: opening tag, e: closing tag, whole}
  let counts;        // counts[i]: tokens before i that have their node in the page
  let number = 0;    // of the source, which may change while the page is shown

  // What is known of a source. Who takes back its change goes on with that of the source before.
  editor.source = () => ({number, texts, attributes, children, places, counts, map: editor.lateMap});
  editor.useSource = source => {
    ({number, texts, attributes, children, places, counts} = source);
    editor.lateMap = source.map;
  };
  editor.newSource = (number, map) => ({number, texts: new Map(), attributes: new Map(), children: new Map(), places: null, map});

  editor.track = changes => {
    const lists = new Map();
    for (const c of changes)
      if (c.added) {
        if (!children.has(c.node)) (lists.get(c.node) || lists.set(c.node, []).get(c.node)).push(c);
      } else if (!c.name) {
        if (!texts.has(c.node)) texts.set(c.node, c.old);
      } else {
        const old = attributes.get(c.node) || attributes.set(c.node, new Map()).get(c.node);
        if (!old.has(c.name)) old.set(c.name, c.old);
      }
    for (const [node, list] of lists) children.set(node, before(node, list));
  };

  const own = node => { // a third of the time that spreading the list takes
    const list = [];
    for (let child = node.firstChild; child; child = child.nextSibling) if (child !== editor.overlay) list.push(child);
    return list;
  };

  // The children that a node had before these changes.
  function before(node, changes) {
    const list = own(node);
    for (const c of changes.reverse()) {
      const at = c.added.length ? list.indexOf(c.added[0]) : -1;
      if (c.added.length) list.splice(at, c.added.length);
      const next = c.next ? list.indexOf(c.next) : -1, previous = c.previous ? list.indexOf(c.previous) : -1;
      list.splice(at >= 0 ? at : next >= 0 ? next : previous >= 0 ? previous + 1 : list.length, 0, ...c.removed);
    }
    return list;
  }

  const first = node => children.get(node) || own(node);
  const firstText = node => texts.has(node) ? texts.get(node) : node.data;

  // Walks the page as it was loaded and its numbered twin in step.
  editor.map = (numbered, count) => {
    places = new Map();
    const used = new Uint32Array(count + 1), seen = new Uint8Array(count + 1), twins = new Map();
    const twin = new DOMParser().parseFromString(numbered, 'text/html');
    editor.renameFields(twin);
    const use = token => { seen[token] = 1; };
    const read = comment => { // "\u0001e 17 td" of a closing tag, "\u0001t 18 " of anything else
      const data = comment.data, blank = data.indexOf(' ', 3);
      return {token: +data.slice(3, blank), name: data.slice(blank + 1)};
    };

    let stray = -1; // a closing tag that closed nothing; some of them make an element
    function closes(token, name, from) {
      stray = -1;
      for (let node = from; node; node = node.parentNode) {
        const live = twins.get(node);
        if (live && node.localName === name && live.e < 0) return use(token), live.e = token;
      }
      stray = token;
    }

    function text(node, live, at, place) { // several texts of the source may be one of the page
      let data = '', token = -1, last = -1;
      const wanted = firstText(live);
      for (; at < node.length && data.length < wanted.length; ++at) {
        const n = node[at];
        if (n.nodeType === 8 && n.data[0] === Sign) {
          const mark = read(n);
          if (mark.name) closes(mark.token, mark.name, n.parentNode);
          else last = mark.token;
        } else if (n.nodeType === 3) {
          // Where no number can stand it is the first thing in its element.
          if (last < 0 && FirstText.test(node[0].parentNode.localName)) last = place.s + 1;
          if (last < 0) return [at, false];
          if (token < 0) token = last;
          data += n.data;
          use(last);
        } else break;
      }
      if (data === wanted) places.set(live, {a: token, z: last + 1});
      return [at, data === wanted];
    }

    function walk(node, live, place) {
      const list = own(node), kids = first(live);
      let at = 0, number = -1, k = 0;
      const marks = () => { // numbers before the next node
        for (; at < list.length && list[at].nodeType === 8 && list[at].data[0] === Sign; ++at) {
          const mark = read(list[at]);
          if (mark.name) closes(mark.token, mark.name, list[at].parentNode);
          else number = mark.token;
        }
      };
      for (; k < kids.length; ++k) {
        const kid = kids[k];
        if (kid.nodeType === 3) {
          const [next, same] = text(list, kid, at, place);
          at = next;
          if (!same) break;
          continue;
        }
        marks();
        const n = list[at++];
        if (!n || n.nodeType !== kid.nodeType || n.localName !== kid.localName) break;
        if (n.nodeType === 8) {
          if (number >= 0) places.set(kid, {a: number, z: number + 1}), use(number);
        } else if (n.nodeType === 1) {
          const written = n.getAttribute(Mark), token = written === null ? -1 : +written;
          const found = {s: token >= 0 && !seen[token] ? token : token < 0 && stray >= 0 ? stray : -1, e: -1};
          if (found.s >= 0) use(found.s);
          stray = -1;
          if (found.s >= 0 && !kid.firstElementChild && TextOnly.test(kid.localName)) use(found.e = found.s + (first(kid).length ? 2 : 1));
          places.set(kid, found);
          twins.set(n, found);
          walk(n.localName === 'template' ? n.content : n, kid, found);
        }
        number = -1;
      }
      marks();
    }

    function measure(live) { // [first token, after the last one, how many]
      const place = places.get(live);
      if (!place) return null;
      if (live.nodeType !== 1) return [place.a, place.z, used[place.z] - used[place.a]];
      let a = Infinity, z = -1, n = 0;
      for (const token of [place.s, place.e]) if (token >= 0) a = Math.min(a, token), z = Math.max(z, token + 1), ++n;
      let complete = true;
      for (const kid of first(live)) {
        const m = measure(kid);
        if (!m) { complete = false; continue; }
        a = Math.min(a, m[0]);
        z = Math.max(z, m[1]);
        n += m[2];
      }
      if (z < 0) return places.delete(live), null;
      place.a = a;
      place.z = z;
      place.n = n;
      place.whole = complete && place.s === a && n === used[z] - used[a];
      return [a, z, n];
    }

    walk(twin, document, {s: -1, e: -1});
    for (let i = 0; i < count; ++i) used[i + 1] = used[i] + seen[i];
    counts = used;
    for (const kid of first(document)) measure(kid);
  };

  // Fresh HTML

  const escape = text => text.replace(/&/g, '&amp;').replace(/\u00a0/g, '&nbsp;');
  const inText = text => escape(text).replace(/</g, '&lt;').replace(/>/g, '&gt;');
  // Objects from the web are shown from their copies; their addresses hold those that they stand for.
  // Other sizes of a picture can't be shown: one address stands for all of them, and holds them behind its end.
  // A source may hold such an address, too, and name a file of this person in it.
  const ofWeb = (shown, address) => /^(https?:)?\/\//i.test(decodeURIComponent(address).trim()) ? decodeURIComponent(address) : shown;
  const original = value => value.replace(/^\S*#sizes-4a7=([\w.~%-]*)$/, (_, sizes) => decodeURIComponent(sizes))
    .replace(/content:\/\/[a-z0-9]+\/web\/([\w.~%-]*)/gi, ofWeb).replace(/-name-4a7$/, '');
  const inQuotes = value => escape(original(value)).replace(/"/g, '&quot;');
  editor.original = original;

  // A form has its fields as properties: one that is called "attributes" or "parentNode" hides the form's own.
  editor.renameFields = page => {
    for (const field of page.querySelectorAll('form [name],form [id],[form]'))
      for (const name of ['name', 'id'])
        if (field.getAttribute(name) in Element.prototype) field.setAttribute(name, field.getAttribute(name) + '-name-4a7');
  };

  const openingTag = node =>
    '<' + node.localName + [...node.attributes].map(a => ` ${a.name}="${inQuotes(a.value)}"`).join('') + '>';

  function fresh(node) {
    if (node === editor.overlay) return '';
    if (node.nodeType === 3) return Raw.test(node.parentNode?.localName || '') ? original(node.data) : inText(node.data);
    if (node.nodeType === 8) return `<!--${node.data}-->`;
    if (node.nodeType !== 1) return '';
    const inside = [...(node.localName === 'template' ? node.content : node).childNodes].map(fresh).join('');
    return openingTag(node) + (Void.test(node.localName) ? '' : inside + `</${node.localName}>`);
  }
  editor.fresh = fresh;

  // Differences

  function changedAttributes(node) {
    const changed = {};
    for (const [name, old] of attributes.get(node) || []) {
      const now = node.getAttribute(name);
      if (now !== old) changed[name] = now === null ? null : original(now);
    }
    return Object.keys(changed).length ? changed : null;
  }
  const edited = node => ({...places.get(node), old: original(firstText(node)), now: original(node.data)});
  const textChanged = node => texts.has(node) && texts.get(node) !== node.data;
  function childrenChanged(node) {
    if (!children.has(node)) return false;
    const old = children.get(node), now = own(node);
    return old.length !== now.length || old.some((child, i) => child !== now[i]);
  }

  // What to do with the source: [{a, z, parts}] replaces its tokens from a to before z. A part is a fresh text, tokens
  // that stay {a, z}, a text that was edited {a, z, old, now}, or a tag with other attributes {tag, set}.
  // Null: the page has to be written anew.
  editor.differences = () => {
    editor.flush();
    const changed = new Set(), lists = [];
    for (const node of texts.keys()) if (textChanged(node)) changed.add(node);
    for (const node of attributes.keys()) if (changedAttributes(node)) changed.add(node);
    for (const node of children.keys()) if (childrenChanged(node)) changed.add(node), lists.push(node);
    if (!changed.size) return [];
    const touched = new Set(); // and all that they are in
    for (const node of changed)
      for (let n = node; n && !touched.has(n); n = n.parentNode) touched.add(n);

    const emitted = new Set(), again = new Set(), regions = new Map();
    const tokens = (a, z) => counts[z] - counts[a];

    function emit(node, parts) {
      const place = places.get(node);
      if (node.nodeType === 3 || node.nodeType === 8) {
        if (!place) parts.push(fresh(node));
        else if (!textChanged(node)) parts.push({a: place.a, z: place.z});
        else if (node.nodeType === 3) parts.push(edited(node));
        else parts.push(fresh(node));
        return;
      }
      if (node.nodeType !== 1) return;
      const isVoid = Void.test(node.localName);
      if (place && place.whole && !touched.has(node)) {
        parts.push({a: place.a, z: place.z});
        if (place.e < 0 && !isVoid) parts.push(`</${node.localName}>`);
        return;
      }
      const set = changedAttributes(node);
      if (!place || place.s < 0) parts.push(openingTag(node));
      else parts.push(set ? {tag: place.s, set} : {a: place.s, z: place.s + 1});
      if (isVoid) return;
      for (const child of own(node)) emit(child, parts);
      parts.push(place && place.e >= 0 ? {a: place.e, z: place.e + 1} : `</${node.localName}>`);
    }

    function region(parent) {
      const place = places.get(parent);
      if (!place) return null;
      const old = first(parent), now = own(parent);
      const stays = (a, b) => a === b && places.has(a) && !again.has(a);
      let from = 0, end = 0;
      while (from < old.length && from < now.length && stays(old[from], now[from])) ++from;
      while (end < old.length - from && end < now.length - from && stays(old[old.length - 1 - end], now[now.length - 1 - end]))
        ++end;
      const out = old.slice(from, old.length - end), into = now.slice(from, now.length - end);
      if (!out.every(node => places.has(node))) return null;
      const previous = from ? places.get(old[from - 1]) : null;
      const a = out.length ? places.get(out[0]).a : previous ? previous.z : place.s >= 0 ? place.s + 1 : place.a;
      const z = out.length ? places.get(out[out.length - 1]).z : a;
      const gone = out.reduce((sum, node) => {
        const p = places.get(node);
        return sum + (node.nodeType === 1 ? p.n : tokens(p.a, p.z));
      }, 0);
      // What ended by itself would take in what comes now.
      const open = previous && previous.s >= 0 && previous.e < 0 && !Void.test(old[from - 1].localName);
      return a <= z && gone === tokens(a, z) ? {a, z, into, close: open ? old[from - 1].localName : ''} : null;
    }

    while (lists.length) {
      const parent = lists.pop();
      if (!parent.isConnected) continue;
      const found = region(parent);
      if (found) regions.set(parent, found);
      else {
        if (!parent.parentNode || parent.nodeType !== 1) return null;
        regions.delete(parent);
        again.add(parent);
        lists.push(parent.parentNode);
      }
    }
    for (const {into} of regions.values()) for (const node of into) emitted.add(node);
    const isInPlace = node => {
      for (let n = node; n; n = n.parentNode) if (emitted.has(n)) return false;
      return node.isConnected;
    };

    const result = [];
    for (const [parent, {a, z, into, close}] of regions) {
      if (!isInPlace(parent)) continue;
      const parts = close && into.length ? [`</${close}>`] : [];
      for (const node of into) emit(node, parts);
      result.push({a, z, parts});
    }
    for (const node of changed) {
      if (!isInPlace(node)) continue;
      const place = places.get(node);
      if (node.nodeType !== 1) {
        if (!textChanged(node)) continue;
        if (!place) return null;
        result.push({a: place.a, z: place.z, parts: [node.nodeType === 3 ? edited(node) : fresh(node)]});
      } else if (changedAttributes(node)) {
        if (!place || place.s < 0) return null;
        result.push({a: place.s, z: place.s + 1, parts: [{tag: place.s, set: changedAttributes(node)}]});
      }
    }
    return result.sort((x, y) => x.a - y.a || x.z - y.z);
  };

  // The page written anew, kept for the check of what was merged meanwhile.
  let written = '';
  editor.write = () => written = fresh(document.documentElement);
  editor.isEdited = known => {
    editor.flush();
    return known !== number || texts.size + attributes.size + children.size > 0;
  };
  // [differences; the page written anew where it may be needed; the source that they belong to]. `all`: only the page counts.
  editor.take = all => {
    editor.settle();
    if (!editor.isEdited(number)) return [[], '', number];
    let found = null;
    try {
      if (!places) editor.lateMap(), editor.lateMap = null;
      if (!all) found = editor.differences();
    } catch (error) { // nothing that was typed may get lost
      console.error('source map: ' + error.stack);
    }
    const isPlain = found && found.every(d => d.parts.length === 1 && (d.parts[0].set || d.parts[0].old !== undefined));
    return [found, isPlain ? '' : editor.write(), number];
  };
  // Whether a merged source shows what was written then.
  editor.check = merged => {
    const parse = html => new DOMParser().parseFromString(html, 'text/html').documentElement;
    return parse(merged).isEqualNode(parse(written));
  };
})(globalThis.editor ||= {});
