// The choice of a period. The program sets it through external.onselectchange and hears of each change; the pages work
// without it too, in any browser.
(function () {
  const select = document.querySelector('select'), tell = window.external && external.PeriodChanged;

  function show(index) {
    if (!select || !select.options[index]) return;
    select.selectedIndex = index;
    const file = select.value, picture = document.getElementById('Chart');
    if (picture.tagName === 'IFRAME') picture.src = file;
    else picture.src = file.replace('.bmp', '.svg');
  }
  if (select) {
    show(Number(new URLSearchParams(location.search).get('period')) || 0);
    select.addEventListener('change', () => {
      show(select.selectedIndex);
      if (tell) tell(select.selectedIndex);
    });
    if (tell) external.onselectchange = show;
  }

  // A frame is as high as its table, where the browser lets it be seen.
  const frame = document.querySelector('iframe');
  if (frame) frame.addEventListener('load', () => {
    const inside = frame.contentDocument;
    if (inside) frame.style.height = inside.body.getBoundingClientRect().height + 'px';
  });
})();

// What the places of the message's picture say
function EnterContent(id, caption, percent) {
  document.getElementById(id).textContent = caption + ': ' + percent + ' %';
}
function Activate() {
  const tip = document.getElementById('ToolTip');
  tip.hidden = false;
  document.onmousemove = event => { tip.style.left = event.clientX + 14 + 'px'; tip.style.top = event.clientY + 18 + 'px'; };
}
function deActivate() { document.getElementById('ToolTip').hidden = true; }
