// Pictures in the editor: a click takes one, its corners change its size, and dragged it moves.
(editor => {
  const selection = () => document.getSelection();
  let taken = null;

  const overlay = document.createElement('editor-handles');
  const shadow = overlay.attachShadow({mode: 'open'});
  shadow.innerHTML = `<style>
    :host { all: initial !important; position: absolute !important; left: 0 !important; top: 0 !important;
            z-index: 2147483647 !important }
    #frame { position: absolute; outline: 2px solid #3574e2; box-sizing: border-box; pointer-events: none }
    #frame[hidden] { display: none }
    @media print { #frame { display: none } }
    i { position: absolute; width: 10px; height: 10px; margin: -5px; background: #fff; border: 2px solid #3574e2;
        border-radius: 50%; box-sizing: border-box; pointer-events: auto }
    b { position: absolute; right: 4px; bottom: 4px; font: 12px sans-serif; color: #fff; background: #000a; padding: 2px 6px;
        border-radius: 3px }
    b:empty { display: none }
  </style><div id=frame hidden><b></b></div>`;
  const frame = shadow.getElementById('frame'), label = shadow.querySelector('b');
  for (const [x, y] of [[0, 0], [.5, 0], [1, 0], [0, .5], [1, .5], [0, 1], [.5, 1], [1, 1]]) {
    const handle = document.createElement('i');
    handle.style.cssText = `left:${x * 100}%;top:${y * 100}%;cursor:` +
      (x === .5 ? 'ns' : y === .5 ? 'ew' : x === y ? 'nwse' : 'nesw') + '-resize';
    handle.addEventListener('mousedown', event => resize(event, x, y));
    frame.append(handle);
  }

  // Beside a table in the middle of the page the engine would go before or behind all that is in it.
  editor.rangeAt = (x, y) => {
    const range = document.caretRangeFromPoint(x, y), nodes = range?.startContainer.childNodes || [];
    for (const node of [nodes[range?.startOffset], nodes[range?.startOffset - 1]]) {
      const box = node?.localName === 'table' && node.getBoundingClientRect();
      if (box && y > box.top && y < box.bottom && (x < box.left || x > box.right))
        return editor.rangeAt(x < box.left ? box.left + 1 : box.right - 1, y);
    }
    const distance = cell => Math.max(cell.getBoundingClientRect().left - x, x - cell.getBoundingClientRect().right);
    const [column] = editor.columnsBeside(range?.startContainer).sort((a, b) => distance(a) - distance(b));
    if (!column) return range;
    const {left, right} = column.getBoundingClientRect();
    return document.caretRangeFromPoint(Math.min(Math.max(x, left + 1), right - 1), y);
  };

  // A dragged picture moves, with the link that is around it alone. The caret shows where to.
  function drag(start) {
    const Still = 6, image = start.target; // pixels
    let isMoving = false;
    const move = event => {
      isMoving ||= Math.hypot(event.clientX - start.clientX, event.clientY - start.clientY) > Still;
      const range = isMoving && editor.rangeAt(event.clientX, event.clientY);
      if (range) selection().setPosition(range.startContainer, range.startOffset);
    };
    const end = () => {
      removeEventListener('mousemove', move, true);
      removeEventListener('mouseup', end, true);
      if (!isMoving) return;
      const link = image.closest('a'), moved = link && !link.textContent.trim() && link.querySelectorAll('img').length === 1 ? link : image;
      if (!moved.contains(selection().focusNode)) editor.step(() => selection().getRangeAt(0).insertNode(moved));
      take(image);
    };
    addEventListener('mousemove', move, true);
    addEventListener('mouseup', end, true);
  }

  function showHandles() {
    frame.hidden = !taken?.isConnected;
    if (frame.hidden) return;
    const box = taken.getBoundingClientRect();
    frame.style.cssText = `left:${box.left + scrollX}px;top:${box.top + scrollY}px;width:${box.width}px;height:${box.height}px`;
  }

  function resize(start, x, y) {
    start.preventDefault();
    start.stopPropagation();
    if (start.button) return;
    const Still = 2, image = taken, box = image.getBoundingClientRect(), ratio = box.width / box.height;
    let width = box.width, height = box.height, isMoving = false;
    const move = event => {
      isMoving ||= Math.hypot(event.clientX - start.clientX, event.clientY - start.clientY) > Still;
      if (!isMoving) return; // a click leaves it as large as it may still become: it may not be loaded yet
      const dx = (event.clientX - start.clientX) * (x ? 1 : -1), dy = (event.clientY - start.clientY) * (y ? 1 : -1);
      width = Math.max(4, x === .5 ? box.width : box.width + dx);
      height = Math.max(4, y === .5 ? box.height : box.height + dy);
      if (x !== .5 && y !== .5) height = width / ratio;
      frame.style.width = width + 'px';
      frame.style.height = height + 'px';
      label.textContent = Math.round(width) + ' \u00d7 ' + Math.round(height);
    };
    const end = () => {
      removeEventListener('mousemove', move, true);
      removeEventListener('mouseup', end, true);
      label.textContent = '';
      if (!isMoving) return;
      setSize(image, Math.round(width), Math.round(height));
      editor.tell('resized', {id: editor.describe(image).id, width: Math.round(width), height: Math.round(height)});
    };
    addEventListener('mousemove', move, true);
    addEventListener('mouseup', end, true);
  }

  function setSize(image, width, height) {
    const hasMost = /px$/.test(image.style.maxWidth), isFluid = hasMost && image.style.width === '100%';
    const isShape = Math.abs(width * image.naturalHeight / image.naturalWidth - height) < 2;
    const WidestFixed = 300; // a wider one would push the letter apart on phones
    editor.step(() => {
      image.setAttribute('width', width);
      image.setAttribute('height', height);
      if (isShape && !isFluid && width > WidestFixed) {
        const before = image.getAttribute('style');
        Object.assign(image.style, {width: '100%', maxWidth: width + 'px', height: 'auto', minWidth: ''});
        if (image.getBoundingClientRect().width > width - 1) return;
        before === null ? image.removeAttribute('style') : image.setAttribute('style', before); // its column became narrower
      }
      if (image.style.width && !isFluid) image.style.width = width + 'px';
      if (image.style.height && !(isShape && image.style.height === 'auto')) image.style.height = height + 'px';
      if (isFluid || (hasMost && parseFloat(image.style.maxWidth) < width)) image.style.maxWidth = width + 'px';
      holdColumn(image);
    });
    showHandles();
  }

  // A picture that shrinks on phones is pressed together by the texts in the columns beside it: its own keeps the width, as far
  // as there is room.
  const held = new WeakMap();
  function holdColumn(image) {
    const cell = image.closest('td,th'), {width, maxWidth} = image.style, most = parseFloat(maxWidth);
    if (width !== '100%' || !/px$/.test(maxWidth) || !cell || cell.parentElement.cells.length < 2) return;
    const now = cell.style.width || cell.getAttribute('width') || '';
    if (/%/.test(now) || (now && parseFloat(now) >= most && held.get(cell) !== parseFloat(now))) return;
    if (cell.style.width) cell.style.width = most + 'px';
    cell.setAttribute('width', most);
    held.set(cell, most);
  }

  function take(image) {
    taken = image;
    if (image) {
      const range = document.createRange();
      range.selectNode(image);
      selection().removeAllRanges();
      selection().addRange(range);
    }
    showHandles();
    editor.stateChanged();
  }

  addEventListener('resize', showHandles);
  document.addEventListener('load', event => event.target === taken && showHandles(), true);

  editor.overlay = overlay;
  editor.pictures = {
    taken: () => taken?.isConnected ? taken : null,
    take, drag, setSize, showHandles, holdColumn,
    // The selection has chosen it, or no longer does.
    follow: image => { if (image !== taken) taken = image, showHandles(); }};
})(globalThis.editor);
