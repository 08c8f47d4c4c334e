// The first letter of an empty message. A page that says nothing of its font is shown in a serif of the last century by
// most mail programs: the text gets one that recipients have and that reads well. An empty message stays empty.
(() => {
  const isBare = () => !document.body.textContent.trim() && !document.body.querySelector('img,table,hr,font,[style]') &&
    !document.body.style.font && !document.querySelector('style,link[rel="stylesheet"]');
  const family = 'Arial, Helvetica, sans-serif', px = 15;
  const editor = globalThis.editor ||= {};
  editor.firstLetter = () => isBare() ? {font: 'Arial', family, px} : null;
  // Whatever comes first: a letter, or what is pasted.
  editor.beginText = () => {
    if (!isBare()) return;
    const line = document.createElement('div');
    line.style.cssText = `font-family: ${family}; font-size: ${px}px`;
    line.append(document.createElement('br'));
    document.body.replaceChildren(line);
    document.getSelection().setPosition(line, 0);
  };
  document.addEventListener('beforeinput', event => {
    if (event.inputType === 'insertText' && !event.isComposing) editor.beginText();
  }, true);
})();
