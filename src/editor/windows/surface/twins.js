// What only Outlook reads stands in comments, "<!--[if mso]> ... <![endif]-->": people don't see it, but whatever they do to
// the message has to happen there too. One comment may open a table that another one closes; when one of them goes, the
// tags of the other go along. Another may hold a second form of a button (v:roundrect), which follows the visible one.
(editor => {
  const isConditional = comment => /^\s*\[(if\b|endif)|<!\[endif\]/i.test(comment.data);
  const Void = /^(area|br|col|hr|img|input|link|meta|o:\w+|v:(fill|stroke|imagedata)|w:\w+)$/;
  const ShapeParts = /<v:(roundrect|rect|shape)\b[\s\S]*?<\/v:\1\s*>/gi;
  const decode = html => new DOMParser().parseFromString(html, 'text/html').documentElement.textContent;
  const encode = text => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;');
  const plain = text => text.replace(/\s+/g, ' ').trim();
  let comments = [], buttons = [], odd = new WeakMap();

  // The tags that a comment brings into the page: [{at, to, name, closes}]. Those of "<!--[if !mso]><!-->" are the comment itself.
  function tagsOf({data}) {
    const whole = closes => [{at: 0, to: data.length, name: '!', closes}];
    if (/^\s*(<!)?\[endif\]/i.test(data)) return whole(true);
    if (!/<!\[endif\]\s*$/i.test(data)) return whole(false);
    const tags = [], tag = /<(\/?)([a-z][\w:]*)\b[^>]*?(\/?)>/gi;
    for (let m; m = tag.exec(data);) {
      const name = m[2].toLowerCase();
      if (!m[3] && !Void.test(name)) tags.push({at: m.index, to: tag.lastIndex, name, closes: !!m[1]});
    }
    return tags;
  }

  // Tags whose other half is missing, and pairs in two comments with nothing between them.
  function lonely() {
    const found = new Map(), open = [];
    const add = (node, tag) => (found.get(node) || found.set(node, []).get(node)).push(tag);
    const walk = document.createTreeWalker(document, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT | NodeFilter.SHOW_COMMENT);
    for (let node, content = 0; node = walk.nextNode();) {
      if (node === editor.overlay) continue;
      if (node.nodeType !== 8) {
        content += node.nodeType === 1 || node.data.trim() !== '';
        continue;
      }
      if (!isConditional(node)) continue;
      for (const tag of tagsOf(node)) {
        if (!tag.closes) {
          open.push({node, tag, content});
          continue;
        }
        let at = open.length - 1;
        while (at >= 0 && open[at].tag.name !== tag.name) --at;
        if (at < 0) {
          add(node, tag);
          continue;
        }
        const other = open[at];
        for (const left of open.splice(at).slice(1)) if (left.node !== node) add(left.node, left.tag);
        if (other.node !== node && other.content === content) add(other.node, other.tag), add(node, tag);
      }
    }
    for (const {node, tag} of open) add(node, tag);
    return found;
  }
  const keyOf = (node, tag) => tagsOf(node).findIndex(other => other.at === tag.at) + tag.name;

  function mendPairs() {
    for (const [node, tags] of lonely()) {
      const before = odd.get(node) || []; // it was written so
      let data = node.data;
      for (const tag of tags.filter(tag => !before.includes(keyOf(node, tag))).sort((a, b) => b.at - a.at))
        data = data.slice(0, tag.at) + data.slice(tag.to);
      if (data === node.data) continue;
      if (/<\w/.test(data) || /<\/\w/.test(data)) node.data = data;
      else node.remove();
    }
  }

  // Buttons

  function shapesOf(comment) {
    return [...comment.data.matchAll(ShapeParts)].flatMap(([html]) => {
      const href = /\shref\s*=\s*("([^"]*)"|'([^']*)')/i.exec(html);
      return href ? [{html, href: decode(href[2] ?? href[3]).trim(), text: plain(decode(html))}] : [];
    });
  }

  function findButtons() {
    buttons = [];
    const links = [...document.querySelectorAll('a[href]')], used = new Set();
    for (const comment of comments)
      for (const {href, text} of shapesOf(comment)) {
        const fits = links.filter(a => !used.has(a) && a.getAttribute('href').trim() === href && plain(a.textContent) === text);
        const link = fits.find(a => comment.compareDocumentPosition(a) & Node.DOCUMENT_POSITION_FOLLOWING) || fits.pop();
        if (link) used.add(link), buttons.push({comment, link, href, text});
      }
  }

  function followButtons() {
    for (const {comment, link, href, text} of buttons) {
      if (!comment.isConnected) continue;
      const shape = shapesOf(comment).find(shape => shape.href === href && shape.text === text);
      if (!shape) continue;
      const set = html => comment.data = comment.data.replace(shape.html, () => html);
      if (!link.isConnected) {
        set('');
        if (!/<[\w/]/.test(comment.data)) comment.remove();
        continue;
      }
      const newHref = link.getAttribute('href').trim(), newText = plain(link.textContent);
      let html = shape.html;
      if (newHref !== href) html = html.replace(/(\shref\s*=\s*)("[^"]*"|'[^']*')/i, (_, name) => `${name}"${encode(newHref)}"`);
      if (newText !== text && newText)
        html = html.replace(/>([^<>]+)</g, (part, inside) => plain(decode(inside)) === text ? `>${encode(newText)}<` : part);
      if (html !== shape.html) set(html);
    }
  }

  // As the page is now. Called when it is loaded and after each change.
  editor.rememberTwins = () => {
    comments = [];
    const walk = document.createTreeWalker(document, NodeFilter.SHOW_COMMENT);
    while (walk.nextNode()) if (isConditional(walk.currentNode)) comments.push(walk.currentNode);
    odd = new WeakMap();
    if (!comments.length) return void(buttons = []);
    for (const [node, tags] of lonely()) odd.set(node, tags.map(tag => keyOf(node, tag)));
    findButtons();
  };

  // Brings the comments to where the page is. `removed`: some nodes have gone.
  editor.followTwins = removed => {
    if (!comments.length) return;
    followButtons();
    if (removed) mendPairs();
    editor.rememberTwins();
  };
})(globalThis.editor ||= {});
