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

  // Such links are the program's; the engine would take them for those of other programs.
  document.addEventListener('click', event => {
    const link = event.target.closest('a[href^="chm:"], a[href^="page:"]');
    if (!link || !tell) return;
    event.preventDefault();
    external.WebClick(link.getAttribute('href'));
  });

  const ways = document.querySelector('nav');
  if (ways && tell) ways.hidden = true;

  // The help is the program's, when it has one.
  const help = document.getElementById('LinkMoreInfos');
  if (help && tell && external.loc('~Help')) help.hidden = false;

  // Where the browser lets the frame be seen, it gets the height of its table.
  const frame = document.querySelector('iframe');
  if (frame) frame.addEventListener('load', () => {
    const table = frame.contentDocument && frame.contentDocument.querySelector('table');
    if (table) frame.parentElement.style.paddingTop = `calc(40% + ${table.offsetHeight + 2}px)`;
  });

  // An address takes one line: where it is too long, its middle is left out.
  const lines = document.querySelectorAll('.picture .link small');
  const whole = () => lines.forEach(line => { line.title = line.textContent = line.title || line.textContent; });
  const fit = () => {
    whole();
    lines.forEach(line => {
      const address = line.title;
      for (let kept = address.length - 1; kept > 8 && line.scrollWidth > line.clientWidth; --kept)
        line.textContent = address.slice(0, Math.ceil(kept / 2)) + '\u2026' + address.slice(address.length - (kept >> 1));
    });
  };
  fit();
  document.fonts.ready.then(fit);
  window.addEventListener('resize', fit);
  window.addEventListener('beforeprint', whole); // on paper nobody can point at what was cut
  window.addEventListener('afterprint', fit);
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
