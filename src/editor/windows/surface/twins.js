// What only Outlook reads stands in comments, "<!--[if mso]> ... <![endif]-->": people don't see it, but whatever they do to
// the message has to happen there too. One comment may open a table that another one closes; when one of them goes, the
// tags of the other go along. Another may hold a second form of a button (v:roundrect, or a link of its own) or of a picture,
// which follows the visible one.
(editor => {
  const isConditional = comment => /^\s*\[(if\b|endif)|<!\[endif\]/i.test(comment.data);
  const Void = /^(area|br|col|hr|img|input|link|meta|o:\w+|v:(fill|stroke|imagedata)|w:\w+)$/;
  const ShapeParts = /<v:(roundrect|rect|shape)\b[\s\S]*?<\/v:\1\s*>|<a\b[^>]*\bhref\b(?:(?!<v:|<\/a\b)[\s\S])*<\/a\s*>/gi;
  const decode = html => new DOMParser().parseFromString(html, 'text/html').documentElement.textContent;
  const encode = text => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;');
  const plain = text => text.replace(/\s+/g, ' ').trim();
  let comments = [], buttons = [], pictures = [], titles = [], odd = new WeakMap();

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

  const parentOf = comment => document.body.contains(comment) ? comment.parentNode : document.body;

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
        // What lies between the two of a pair is whole, so that they stand side by side.
        while (at >= 0 && (open[at].tag.name !== tag.name || parentOf(open[at].node) !== parentOf(node))) --at;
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

  const valueOf = (tag, name) => {
    const found = new RegExp(`\\s${name}\\s*=\\s*("([^"]*)"|'([^']*)'|([^\\s"'>]+))`, 'i').exec(tag);
    return found && decode(found[2] ?? found[3] ?? found[4]).trim();
  };
  const withValue = (tag, name, value) =>
    tag.replace(new RegExp(`(\\s${name}\\s*=\\s*)("[^"]*"|'[^']*'|[^\\s"'>]+)`, 'i'), (_, start) => `${start}"${encode(value)}"`);
  // Words, pictures, or tags whose other half stands in another comment: without them a table is an empty box.
  const isNeeded = data => {
    let open = 0;
    return !!plain(decode(data.replace(/^[^>]*>/, ''))) || data.search(PictureTags) >= 0 ||
      !tagsOf({data}).every(tag => (open += tag.closes ? -1 : 1) >= 0) || open > 0;
  };
  const change = (comment, from, to) => {
    const data = comment.data.replace(from, () => to);
    if (data === comment.data) return;
    if (to || isNeeded(data)) comment.data = data;
    else comment.remove();
  };
  // Of those that fit the next one, else the last before.
  const nearest = (comment, fits) =>
    fits.find(e => comment.compareDocumentPosition(e) & Node.DOCUMENT_POSITION_FOLLOWING) || fits.at(-1);

  // Buttons

  // Whole shapes with their text, and the tags of links that another comment closes or that are around a shape.
  function shapesOf({data}) {
    const shapes = [];
    const rest = data.replace(ShapeParts, html => (shapes.push({html, text: plain(decode(html))}), ' '));
    for (const [html] of rest.matchAll(/<(a|v:\w+)\b[^>]*>/gi)) shapes.push({html, text: null});
    return shapes.map(shape => ({...shape, href: valueOf(shape.html, 'href')})).filter(shape => shape.href);
  }

  function findButtons() {
    const links = [...document.querySelectorAll('a[href]')], used = new Set();
    for (const comment of comments)
      for (const {href, text} of shapesOf(comment)) {
        const all = links.filter(a => a.getAttribute('href').trim() === href);
        const same = text === null ? [] : all.filter(a => !used.has(a) && plain(a.textContent) === text);
        const link = nearest(comment, same.length ? same : all);
        if (!link) continue;
        if (same.length) used.add(link);
        buttons.push({comment, link, href, text, saysSame: same.length > 0, isOnly: all.length === 1});
      }
  }

  function followButtons() {
    for (const {comment, link, href, text, saysSame, isOnly} of buttons) {
      if (!comment.isConnected) continue;
      const shape = shapesOf(comment).find(shape => shape.href === href && shape.text === text);
      if (!shape) continue;
      if (!link.isConnected) {
        if (saysSame || (isOnly && text !== null)) change(comment, shape.html, '');
        continue;
      }
      const newHref = link.getAttribute('href')?.trim() ?? href, newText = plain(link.textContent);
      let html = newHref === href ? shape.html : withValue(shape.html, 'href', newHref);
      if (saysSame && newText !== text && newText) {
        const end = html.lastIndexOf('</'), parts = html.slice(0, end).split(/(<[^>]*>)/);
        const written = parts.map((part, i) => i % 2 || !plain(decode(part)) ? -1 : i).filter(i => i >= 0);
        for (const i of written) parts[i] = i === written[0] ? encode(newText) : '';
        html = parts.join('') + html.slice(end);
      }
      if (html !== shape.html) change(comment, shape.html, html);
    }
  }

  // Pictures and backgrounds

  const PictureTags = /<(img|v:image|v:fill|v:imagedata)\b[^>]*>/gi;
  const addressOf = {
    src: e => editor.original(e.getAttribute('src') || '').trim(),
    background: e => editor.original(e.getAttribute('background') || '').trim(),
    style: e => /url\(\s*(["']?)(.*?)\1\s*\)/i.exec(editor.original(e.getAttribute('style') || ''))?.[2] || '',
  };

  function findPictures() {
    const tags = comments.flatMap(comment => [...comment.data.matchAll(PictureTags)].map(([html]) => ({comment, html, address: valueOf(html, 'src')})));
    if (!tags.length) return;
    const shown = [['img[src]', 'src'], ['[background]', 'background'], ['[style*="url("]', 'style']].flatMap(([selector, place]) =>
      [...document.querySelectorAll(selector)].map(element => ({element, place, address: addressOf[place](element)})));
    for (const {comment, html, address} of tags) {
      const fits = shown.filter(other => address && other.address === address), element = nearest(comment, fits.map(fit => fit.element));
      if (element) pictures.push({comment, html, address, ...fits.find(fit => fit.element === element)});
    }
  }

  function followPictures() {
    for (const {comment, html, address, element, place} of pictures) {
      const now = element.isConnected ? addressOf[place](element) : '';
      if (now === address || !comment.isConnected) continue;
      if (now) change(comment, html, withValue(html, 'src', now));
      else if (/^<(img|v:image)\b/i.test(html)) change(comment, html, '');
    }
  }

  // A link may repeat its text in what is shown over it.
  const findTitles = () => [...document.querySelectorAll('a[title]')].map(link => ({link, text: plain(link.textContent)}))
    .filter(({link, text}) => text && plain(link.title) === text);
  function followTitles() {
    for (const {link, text} of titles) {
      const now = plain(link.textContent);
      if (link.isConnected && now && now !== text) link.title = now;
    }
  }

  // As the page is now. Called when it is loaded and after each change.
  editor.rememberTwins = () => {
    comments = [];
    const walk = document.createTreeWalker(document, NodeFilter.SHOW_COMMENT);
    while (walk.nextNode()) if (isConditional(walk.currentNode)) comments.push(walk.currentNode);
    odd = new WeakMap();
    buttons = [], pictures = [], titles = findTitles();
    if (!comments.length) return;
    for (const [node, tags] of lonely()) odd.set(node, tags.map(tag => keyOf(node, tag)));
    findButtons();
    findPictures();
  };

  // Brings the comments to where the page is. `removed`: some nodes have gone.
  editor.followTwins = removed => {
    if (!comments.length && !titles.length) return;
    followTitles();
    followButtons();
    followPictures();
    if (removed) mendPairs();
    editor.rememberTwins();
  };
})(globalThis.editor ||= {});
