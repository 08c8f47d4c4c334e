(() => {
  const faults = [], width = innerWidth;
  const say = node => (node.data || node.outerHTML || '').trim().slice(0, 40);
  if (document.documentElement.scrollWidth > width + 1) {
    const wide = [...document.querySelectorAll('body *')].filter(e => e.getBoundingClientRect().right > width + 1 && !e.querySelector('*'));
    faults.push(`${document.documentElement.scrollWidth} wide: ${wide.slice(0, 2).map(e => e.localName + ' ' + say(e)).join(' | ')}`);
  }
  const numbers = color => (color.match(/[\d.]+/g) || []).map(Number);
  const light = color => {
    const [r, g, b] = numbers(color).map(v => (v /= 255) <= .03928 ? v / 12.92 : ((v + .055) / 1.055) ** 2.4);
    return .2126 * r + .7152 * g + .0722 * b;
  };
  const lines = [], walk = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  for (let text; text = walk.nextNode();) {
    if (!text.data.trim()) continue;
    const range = document.createRange(), style = getComputedStyle(text.parentElement);
    range.selectNodeContents(text);
    const boxes = [...range.getClientRects()].filter(box => box.width > 1);
    if (!boxes.length || style.visibility === 'hidden') continue;
    let ground = 'rgb(255, 255, 255)', isPicture = false;
    for (let e = text.parentElement; e; e = e.parentElement) {
      const {backgroundColor, backgroundImage} = getComputedStyle(e), [, , , alpha = 1] = numbers(backgroundColor);
      if (backgroundImage !== 'none') isPicture = true;
      if (alpha < .5) continue;
      ground = backgroundColor;
      break;
    }
    const [a, b] = [light(style.color), light(ground)].sort((x, y) => y - x), contrast = (a + .05) / (b + .05);
    if (!isPicture && contrast < 3) faults.push(`${contrast.toFixed(1)}:1 ${say(text)}`);
    const size = parseFloat(style.fontSize);
    for (const {left, right, top, bottom} of boxes) {
      const middle = (top + bottom) / 2; // of what the letters take up
      lines.push({text, left, right, top: middle - size * .45, bottom: middle + size * .45});
    }
  }
  for (const [i, a] of lines.entries())
    for (const b of lines.slice(i + 1))
      if (Math.min(a.right, b.right) - Math.max(a.left, b.left) > 3 && Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top) > 2) {
        faults.push(`on each other: ${say(a.text)} / ${say(b.text)}`);
        break;
      }
  return faults.join('\n');
})()
