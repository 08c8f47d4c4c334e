// An hour of a person's edits, by chance: runs in the editor's page. Each step is done at a word that can be seen. What needs
// real keys or a clipboard is given back: {step, type: text, press: key, times, paste: HTML}.
var chance = seed => {
  const random = () => { // mulberry32
    seed = seed + 0x6d2b79f5 | 0;
    let t = Math.imul(seed ^ seed >>> 15, 1 | seed);
    t = t + Math.imul(t ^ t >>> 7, 61 | t) ^ t;
    return ((t ^ t >>> 14) >>> 0) / 2 ** 32;
  };
  const below = most => Math.floor(random() * most), one = list => list[below(list.length)];
  const selection = () => getSelection();
  const texts = () => {
    const walk = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT), all = [];
    while (walk.nextNode()) if (/\w{3}/.test(walk.currentNode.data) && editor.isSeen(walk.currentNode)) all.push(walk.currentNode);
    return all;
  };
  const goSomewhere = () => {
    const text = one(texts()), words = text ? [...text.data.matchAll(/\w+/g)] : [];
    editor.pictures.take(null);
    if (!text) return selection().setPosition(document.body, 0);
    const word = one(words), at = below(3);
    selection().setPosition(text, at === 0 ? word.index : at === 1 ? word.index + word[0].length : text.data.trimEnd().length);
  };
  const choose = (way, times = 1) => { for (let i = 0; i < times; ++i) selection().modify('extend', 'forward', way); };
  const picture = () => one([...document.images].filter(image => image.naturalWidth > 20));
  const words = ['Riesling: ', 'neu ', 'Jubiläumsausstellung', 'Wir öffnen am Samstag um neun. ', '9,80 Euro',
    'https://www.beispielhandlung.example/veranstaltungen', 'Donaudampfschifffahrtsgesellschaft '];
  // As a browser and LibreOffice hand it over.
  const outside = [
    '<h2 style="color: rgb(32, 33, 36); font-family: Roboto, sans-serif; font-size: 28px; line-height: 36px; width: 840px; background-color: rgb(255, 255, 255);">Der Markt am Fluss</h2><p style="color: rgb(60, 64, 67); font-family: Roboto, sans-serif; font-size: 14px; background-color: rgb(255, 255, 255);">Jeden <b>Samstag</b> von acht bis zwölf, <a href="https://www.example.org/markt">mehr dazu</a>.</p>',
    '<span style="color: rgb(32, 33, 36); font-family: arial, sans-serif; font-size: 16px; white-space: nowrap;">ein Satz aus dem Netz, der dort nie umbrochen wurde, weil er in einer Zeile stand</span>',
    '<p style="line-height: 100%; margin-bottom: 0cm"><font face="Liberation Serif, serif"><font size="3" style="font-size: 12pt">Sehr geehrte Damen und Herren,</font></font></p><p style="line-height: 100%; margin-bottom: 0cm"><font size="5" style="font-size: 18pt"><b>unser Angebot</b></font></p>',
    '<table width="643" cellpadding="4" cellspacing="0"><col width="313"><col width="313"><tr valign="top"><td width="313" style="border: 1px solid #000000; padding: 0.1cm"><p>Riesling</p></td><td width="313" style="border: 1px solid #000000; padding: 0.1cm"><p>9,80 Euro</p></td></tr></table>',
  ];
  const steps = {
    type: () => ({type: one(words)}),
    'type over a word': () => (choose('word'), {type: one(words)}),
    'type over a line': () => (selection().modify('move', 'backward', 'lineboundary'), choose('lineboundary'), {type: one(words)}),
    'new line': () => ({press: 'Return', type: one(words)}),
    tab: () => ({press: 'Tab', type: one(words)}),
    'delete letters': () => ({press: one(['Backspace', 'Delete']), times: 1 + below(12)}),
    'delete words': () => (choose('word', 1 + below(8)), {press: 'Delete'}),
    'delete lines': () => (choose('line', 1 + below(3)), {press: 'Backspace'}),
    'delete a picture': () => {
      const image = below(4) || picture();
      if (!image?.src) return {};
      editor.pictures.take(image);
      return {press: 'Delete', type: one(words)};
    },
    paste: () => ({paste: one(outside)}),
    'drop a photo': () => {
      const image = picture(), room = editor.roomAtCaret(560), own = one([120, 1600]);
      if (!image) return {};
      const width = Math.min(own, room < 40 ? 560 : room), height = Math.round(width * image.naturalHeight / image.naturalWidth);
      editor.commands.InsertHTML(`<img src="${image.src}" alt="" border="0" width="${width}" height="${height}" style="width:100%;max-width:${width}px;height:auto;">`);
      return {};
    },
    resize: () => {
      const image = picture();
      if (!image) return {};
      const width = 30 + below(Math.max(image.offsetWidth * 1.3, 60));
      editor.pictures.take(image);
      editor.pictures.setSize(image, width, Math.round(width * image.naturalHeight / image.naturalWidth));
      editor.pictures.take(null);
      return {};
    },
    size: () => (choose('word', 1 + below(6)), editor.commands.SetFontHTMLSize(3 + below(5)), {}),
    bold: () => (choose('word', 1 + below(4)), editor.commands.ToggleBold(), {}),
    align: () => (editor.commands.SetJustify(1 + below(3)), {}),
    list: () => (editor.commands.ToggleBullets(), {}),
    undo: () => (editor.undo(), {}),
  };
  const often = ['type', 'type', 'type over a word', 'type over a line', 'new line', 'tab', 'delete letters', 'delete words'];
  return () => {
    const step = below(2) ? one(often) : one(Object.keys(steps));
    goSomewhere();
    return JSON.stringify({step, at: String(selection().focusNode?.data || '').trim().slice(0, 30), ...steps[step]()});
  };
};
