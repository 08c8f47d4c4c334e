// What only the editor shows. Given to the page before it has any content: later it would be laid out twice.
(editor => {
  const always = new CSSStyleSheet(), lines = new CSSStyleSheet(), tags = new CSSStyleSheet(), shown = new Set();
  always.replaceSync(`:root { font-feature-settings: "calt" 0 } /* some fonts paint "10x15" with a times sign */
    img::selection { background: transparent } /* the handles tell that it is chosen */
    @media screen { ::highlight(spelling) { text-decoration: underline 1px wavy #d92d20 } }
    @media print { :root { caret-color: transparent } }
    /* between two rows, whatever they look like; no column grows */
    tr.field-4a7 { display: block !important; width: 0; white-space: nowrap; -webkit-user-modify: read-only }
    tr.field-4a7 > td { all: initial; display: inline-block; padding: 0 4px; font: 13px/1.6 sans-serif; color: #222;
      background: #e8ecf6; -webkit-user-modify: read-only }
    /* as in the program's other windows */
    :root::-webkit-scrollbar { width: 12px; height: 12px }
    :root::-webkit-scrollbar-thumb { background: #878f9f; background-clip: content-box; border: 3px solid transparent;
      border-radius: 6px }`);
  lines.replaceSync(`@media screen {
    table[border="0"] > * > tr > *, table:not([border]) > * > tr > * { outline: 1px dashed #8888 } }`);
  // On paper the engine writes marked words in black, whatever their colour.
  let marks = [];
  addEventListener('beforeprint', () => {
    marks = [...CSS.highlights || []];
    CSS.highlights?.clear();
  });
  addEventListener('afterprint', () => {
    for (const [name, mark] of marks) CSS.highlights.set(name, mark);
  });
  // Not around rows and tables, whose cells would move.
  const named = ('a abbr b big blockquote center cite code dd del div dl dt em font form h1 h2 h3 h4 h5 h6 i label li ol ' +
    'p pre s small span strike strong sub sup td th u ul').split(' ');
  tags.replaceSync(`@media screen {
    :is(${named})::before, :is(${named})::after { all: initial; font: 10px/1.3 monospace; color: #fff; background: #4a5f9e;
      border-radius: 3px; padding: 0 3px; margin: 0 1px }
    ${named.map(tag => `${tag}::before { content: "${tag}" } ${tag}::after { content: "/${tag}" }`).join(' ')} }`);
  const show = (sheet, on) => {
    on ? shown.add(sheet) : shown.delete(sheet);
    document.adoptedStyleSheets = [always, ...shown];
  };
  editor.showBorders = on => show(lines, on);
  editor.showDetails = on => show(tags, on);
})(globalThis.editor ||= {});
