// What only the editor shows. Given to the page before it has any content: later it would be laid out twice.
(editor => {
  const always = new CSSStyleSheet(), lines = new CSSStyleSheet();
  always.replaceSync(`img::selection { background: transparent } /* the handles tell that it is chosen */
    @media screen { ::highlight(spelling) { text-decoration: underline 1px wavy #d92d20 } }`);
  lines.replaceSync(`@media screen {
    table[border="0"] > * > tr > *, table:not([border]) > * > tr > * { outline: 1px dashed #8888 } }`);
  editor.showBorders = on => { document.adoptedStyleSheets = on ? [always, lines] : [always]; };
})(globalThis.editor ||= {});
