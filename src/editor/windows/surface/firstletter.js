// The first letter of an empty message. A page that says nothing of its font is shown in a serif of the last century by
// most mail programs: the text gets one that recipients have and that reads well. An empty message stays empty.
(() => {
  const isBare = () => !document.body.textContent.trim() && !document.body.querySelector('img,table,hr,font,[style]') &&
    !document.body.style.font && !document.querySelector('style,link[rel="stylesheet"]');
  const family = 'Arial, Helvetica, sans-serif', px = 15;
  const editor = globalThis.editor ||= {};
  editor.firstLetter = () => isBare() ? {font: 'Arial', family, px} : null;
  // Whatever comes first: a letter, a new line, or what is pasted. Blank lines that stand there already stay.
  editor.beginText = () => {
    if (!isBare()) return;
    const {body} = document, {focusNode, focusOffset} = document.getSelection(), isEmpty = !body.firstElementChild;
    const text = document.createElement('div');
    text.style.cssText = `font-family: ${family}; font-size: ${px}px`;
    text.append(...isEmpty ? [document.createElement('br')] : body.childNodes);
    body.replaceChildren(text);
    document.getSelection().setPosition(isEmpty || focusNode === body ? text : focusNode, isEmpty ? 0 : focusOffset);
  };
  document.addEventListener('beforeinput', event => {
    if (/^insert(Text|Paragraph|LineBreak)$/.test(event.inputType) && !event.isComposing) editor.beginText();
  }, true);
  // These come without that event, or too late to change the page.
  document.addEventListener('compositionstart', editor.beginText, true);
  document.addEventListener('keydown', event => {
    if (event.key !== 'Tab' || event.shiftKey || event.ctrlKey || event.altKey || !isBare() || editor.around('li')) return;
    editor.beginText();
    event.preventDefault(); // the engine forgets it now and then when the page has changed
    document.execCommand('insertHTML', false, '<span style="white-space: pre">\t</span>');
  }, true);
})();
