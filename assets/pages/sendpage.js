// What both pages of a send have in common: each tells the program at once what a person changes in it.
for (const field of document.querySelectorAll('input:not([type=checkbox]):not([type=radio])')) {
  field.addEventListener('input', () => external.EditChanged(field.id, field.value));
  field.addEventListener('focus', () => external.EditFocus(field.id, true));
  field.addEventListener('blur', () => external.EditFocus(field.id, false));
}
for (const field of document.querySelectorAll('input.number'))
  field.addEventListener('change', () => { if (!field.value.trim()) field.value = '0'; });
for (const box of document.querySelectorAll('input[type=checkbox], input[type=radio]'))
  box.addEventListener('change', () => external.CheckClick(box.id, box.checked));
for (const list of document.querySelectorAll('select:not([size])'))
  list.addEventListener('change', () => external.ComboChanged(list.id, list.value));
for (const button of document.querySelectorAll('button[id^=Btn]'))
  button.addEventListener('click', () => // with what the page shows: the program may believe another choice for a moment
    external.BtnClick(button.id, (document.querySelector('input[type=radio]:checked') || {id: ''}).id));
for (const button of document.querySelectorAll('#CloseHintZone'))
  button.addEventListener('click', () => external.CheckClick(button.id, true));
