// Rows, columns and cells of the table around the caret, with cells that span several.
(editor => {
  const around = name => editor.around(name);

  // A field between two rows, such as a row for some people, is shown as a row that isn't one of the table's. It goes as a whole.
  const FieldClass = 'field-4a7'; // see SourceMap.cpp
  const fieldRows = document.getElementsByClassName(FieldClass);
  const isField = row => row.className === FieldClass, isInField = node => !!node.closest('.' + FieldClass);
  const rowsOf = table => [...table.rows].filter(row => !isField(row));
  editor.rowOfField = field => {
    const row = document.createElement('tr');
    row.className = FieldClass;
    row.append(document.createElement('td'));
    row.firstChild.textContent = field.trim();
    return row;
  };
  editor.rowBeside = row => {
    const rows = [...row.closest('table').rows], at = rows.indexOf(row), isOther = other => !isField(other);
    return rows.slice(0, at).findLast(isOther) || rows.slice(at).find(isOther);
  };
  const rowOfSelection = end => {
    const node = document.getSelection().rangeCount && document.getSelection().getRangeAt(0)[end];
    return node && (node.nodeType === 1 ? node : node.parentElement).closest('.' + FieldClass);
  };
  const goToEnd = cell => (document.getSelection().selectAllChildren(cell), document.getSelection().collapseToEnd());
  const goBehind = table => document.getSelection().setPosition(table.parentNode, [...table.parentNode.childNodes].indexOf(table) + 1);
  // In a field's row and between rows nobody writes.
  editor.goBeside = row => {
    const cell = [...editor.rowBeside(row)?.cells || []].at(-1);
    cell ? goToEnd(cell) : goBehind(row.closest('table'));
  };
  // With the caret in it, or chosen alone: keys choose from the end of the text before it to the start of what follows.
  const chosenField = () => {
    const selection = document.getSelection(), row = around('.' + FieldClass);
    if (!selection.rangeCount || selection.isCollapsed) return row;
    const range = selection.getRangeAt(0), words = String(range).trim();
    if (row && rowOfSelection('startContainer') === row && rowOfSelection('endContainer') === row) return row;
    const found = [...fieldRows].find(other => range.intersectsNode(other) && other.textContent.trim() === words);
    return found && !range.cloneContents().querySelector('img,hr,input') ? found : null;
  };
  // What comes in stands beside it, or in its place where it was chosen.
  editor.makeRoomAtField = () => {
    const row = chosenField();
    if (row) document.getSelection().isCollapsed ? editor.goBeside(row) : editor.removeField();
  };
  // From a row for some that was pasted last.
  editor.leaveField = () => {
    const row = around('.' + FieldClass);
    if (row) goBehind(row.closest('table'));
  };
  // The engine would change nothing where the selection begins in a field's row.
  editor.removeFirstField = () => {
    const row = rowOfSelection('startContainer');
    if (row && row !== rowOfSelection('endContainer')) row.remove();
  };
  editor.removeField = () => {
    const row = chosenField(), table = row?.closest('table');
    if (!row) return false;
    const {startContainer: start} = document.getSelection().getRangeAt(0);
    start.nodeType === 3 && !row.contains(start) ? document.getSelection().collapseToStart() : editor.goBeside(row);
    row.remove();
    if (!table.rows.length) table.remove();
    return true;
  };
  document.addEventListener('keydown', event => {
    const deletes = /^(Delete|Backspace)$/.test(event.key), first = rowOfSelection('startContainer');
    const writes = event.key.length === 1 && !event.ctrlKey && !event.altKey, isWithin = first === rowOfSelection('endContainer');
    if (first && isWithin && writes) tellFields('wordsForSome', [first]);
    else if (first && !isWithin && (deletes || writes))
      deletes ? editor.commands.ClearSelection() : editor.commands.SetSelText(event.key);
    else if (!deletes || !editor.step(editor.removeField)) return;
    event.preventDefault();
  });
  // Elsewhere it would be no row.
  document.addEventListener('dragstart', event => {
    const at = document.getSelection().rangeCount && document.getSelection().getRangeAt(0).commonAncestorContainer;
    if (at && isInField(at.nodeType === 1 ? at : at.parentElement)) event.preventDefault();
  });
  // Its cells aren't here: with other columns around them they would stand under wrong headings, or go out unseen.
  const tellFields = (kind, fields) => {
    if (fields.length) editor.tell(kind, fields.map(field => field.textContent.trim()).join(', '));
    return fields.length > 0;
  };
  const holdsCells = rows => tellFields('rowsForSome', [...rows].filter(isField));
  // Nor do its words take over the letters that are chosen here.
  editor.tellKeptLetters = () => {
    const selection = document.getSelection();
    if (!selection.rangeCount || selection.isCollapsed) return;
    const range = selection.getRangeAt(0), {startContainer, startOffset, endContainer, endOffset} = range;
    const texts = [...[...fieldRows].map(row => row.cells[0]?.firstChild).filter(Boolean), ...editor.fieldsOfLists()];
    tellFields('lettersForSome', texts.filter(text => // a line that was chosen by keys ends where the next begins
      range.intersectsNode(text) && !(text === endContainer && !endOffset) && !(text === startContainer && startOffset === text.length)));
  };
  // Other words that came into it make it a row like others.
  editor.mendFields = () => {
    for (const row of [...fieldRows])
      if (!row.textContent.trim()) row.remove();
      else if (!/^\s*\{[^{}]*\}\s*$/.test(row.textContent)) row.removeAttribute('class');
  };

  // The cells by their places: grid[row][column]; a cell that spans several stands in all of them.
  function grid(table) {
    const rows = rowsOf(table), cells = rows.map(() => []);
    rows.forEach((row, r) => {
      let c = 0;
      for (const cell of row.cells) {
        while (cells[r][c]) ++c;
        for (let y = r; y < Math.min(rows.length, r + (cell.rowSpan || rows.length)); ++y)
          for (let x = c; x < c + cell.colSpan; ++x) cells[y][x] = cell;
        c += cell.colSpan;
      }
    });
    return cells;
  }

  function place(cells, cell) {
    for (let r = 0; r < cells.length; ++r) {
      const c = cells[r].indexOf(cell);
      if (c >= 0) return {r, c};
    }
    return null;
  }

  function emptyCell(like) {
    const cell = document.createElement(like ? like.localName : 'td');
    for (const {name, value} of like ? like.attributes : [])
      if (!/^(id|colspan|rowspan|width|height)$/i.test(name)) cell.setAttribute(name, value);
    cell.innerHTML = '&nbsp;';
    return cell;
  }

  // What is typed at the caret has it. Cells don't take it over in Outlook, nor in pages without a document type.
  function fontOfText() {
    const first = editor.firstLetter?.();
    if (first) return {fontFamily: first.family, fontSize: first.px + 'px'};
    const {fontFamily, fontSize, color} = getComputedStyle(around('*')), page = getComputedStyle(document.body);
    const isOfPage = fontFamily === page.fontFamily && fontSize === page.fontSize;
    const isPlain = color === page.color || around('a'); // white on navy, say
    return {...(isOfPage || parseFloat(fontSize) < 4 ? {} : {fontFamily, fontSize}), ...(isPlain ? {} : {color})};
  }

  editor.fontOfText = fontOfText;

  const span = (cell, name, size) => size > 1 ? cell.setAttribute(name, size) : cell.removeAttribute(name);

  // Puts a cell into a row so that it comes to stand in that column.
  function putCell(table, cells, r, c, cell) {
    const row = rowsOf(table)[r];
    for (let x = c; x < cells[r].length; ++x)
      if (cells[r][x]?.parentNode === row) return row.insertBefore(cell, cells[r][x]);
    return row.appendChild(cell);
  }

  function insertRow(table, r) { // below that row; -1 at the top
    const cells = grid(table), model = rowsOf(table)[Math.max(r, 0)], row = document.createElement('tr');
    for (const {name, value} of model ? model.attributes : []) if (name !== 'id') row.setAttribute(name, value);
    const above = cells[r] || [], below = cells[r + 1] || [], grown = new Set();
    for (let c = 0; c < (cells[Math.max(r, 0)] || []).length; ++c) {
      const cell = above[c];
      if (cell && cell === below[c]) {
        if (!grown.has(cell)) span(cell, 'rowspan', cell.rowSpan + 1);
        grown.add(cell);
      } else row.append(emptyCell(cell || below[c]));
    }
    if (!model) (table.tBodies[0] || table).append(row);
    else if (r < 0) model.before(row);
    else model.after(row);
    return row;
  }
  function insertRowBelowField(table) {
    const field = around('.' + FieldClass), beside = editor.rowBeside(field);
    if (beside) field.after(insertRow(table, beside.rowIndex < field.rowIndex ? rowsOf(table).indexOf(beside) : -1));
  }

  function insertColumn(table, c, like = c) { // right of that column
    const cells = grid(table), grown = new Set();
    cells.forEach((row, r) => {
      const cell = row[c];
      if (cell && cell === row[c + 1]) {
        if (!grown.has(cell)) span(cell, 'colspan', cell.colSpan + 1);
        grown.add(cell);
      } else putCell(table, cells, r, c + 1, emptyCell(row[like]));
    });
  }

  // Designs part their columns by narrow ones without letters.
  const isGap = cell => !cell.textContent.trim() && !cell.querySelector('img') && parseFloat(getComputedStyle(cell).fontSize) < 4;
  editor.isGap = isGap;
  // One goes on in the column beside it. A cell whose picture has gone is no gap.
  const columnsBeside = node => {
    const gap = (node?.nodeType === 1 ? node : node?.parentElement)?.closest('td,th');
    return gap && isGap(gap) && !gap.querySelector('br') ? [...gap.parentNode.cells].filter(cell => !isGap(cell)) : [];
  };
  editor.columnsBeside = columnsBeside;
  editor.leaveGap = () => {
    const {focusNode: at, isCollapsed} = document.getSelection(), columns = isCollapsed ? columnsBeside(at) : [];
    const isBefore = cell => cell.compareDocumentPosition(at) & Node.DOCUMENT_POSITION_FOLLOWING;
    if (columns.length) goToEnd(columns.findLast(isBefore) || columns[0]);
  };
  function gapBeside(table, c) {
    const cells = grid(table);
    return [c + 1, c - 1].find(x => cells.every(row => row[x] && (row[x] === row[c] || isGap(row[x]))) && cells.some(row => row[x] !== row[c]));
  }
  // The others share the room as before, else the gaps would shrink, and Outlook would push the design apart.
  function changeColumns(table, run) {
    const pixels = cell => +/^(\d+)(px)?$/.exec(cell.style.width || cell.getAttribute('width'))?.[1] || 0;
    const widthOf = cells => cells.reduce((sum, cell) => sum + pixels(cell), 0), cellsOf = row => [...new Set(row.filter(Boolean))];
    const rooms = grid(table).map(row => widthOf(cellsOf(row))), done = new Set();
    run();
    grid(table).forEach((row, r) => {
      const all = cellsOf(row), columns = all.filter(cell => !isGap(cell)), room = rooms[r] - widthOf(all) + widthOf(columns);
      const share = room / widthOf(columns);
      if (!columns.every(pixels) || !(share > 0)) return;
      for (const cell of columns.filter(cell => !done.has(cell))) {
        const width = Math.round(pixels(cell) * share);
        if (cell.style.width) cell.style.width = width + 'px';
        if (cell.hasAttribute('width')) cell.setAttribute('width', width);
        done.add(cell);
      }
    });
  }
  function insertColumnWithGap(table, c) {
    const gap = gapBeside(table, c);
    if (gap === undefined) return insertColumn(table, c);
    changeColumns(table, () => {
      insertColumn(table, c, gap);
      insertColumn(table, c + 1, c);
    });
  }
  function deleteColumnWithGap(table, c) {
    const gap = gapBeside(table, c);
    if (gap === undefined) return deleteColumn(table, c);
    changeColumns(table, () => {
      deleteColumn(table, Math.max(c, gap));
      deleteColumn(table, Math.min(c, gap));
    });
  }

  function deleteRow(table, r) {
    const cells = grid(table);
    for (const [c, cell] of cells[r].entries()) {
      if (!cell || cells[r][c - 1] === cell) continue;
      const begins = cells[r - 1]?.[c] !== cell, goesOn = cells[r + 1]?.[c] === cell;
      if (!begins || goesOn) span(cell, 'rowspan', cell.rowSpan - 1);
      if (begins && goesOn) putCell(table, cells, r + 1, c + cell.colSpan, cell);
    }
    rowsOf(table)[r].remove();
    if (!table.rows.length) table.remove();
  }

  function deleteColumn(table, c) {
    for (const cell of new Set(grid(table).map(row => row[c]).filter(Boolean)))
      if (cell.colSpan > 1) span(cell, 'colspan', cell.colSpan - 1);
      else cell.remove();
    if (!rowsOf(table).some(row => row.cells.length)) table.remove();
  }

  // Those in which no cell begins any more: phones would share the width among all columns.
  function deleteUnused(table) {
    const begins = (cell, before) => cell && cell !== before, rows = grid(table);
    for (let r = rows.length - 1; r > 0; --r)
      if (rows[r].length && !rows[r].some((cell, c) => begins(cell, rows[r - 1][c]))) deleteRow(table, r);
    if ([...table.rows].some(isField)) return; // they may use each column
    const left = grid(table);
    for (let c = Math.max(0, ...left.map(row => row.length)) - 1; c > 0; --c)
      if (!left.some(row => begins(row[c], row[c - 1]))) deleteColumn(table, c);
  }

  // A cell that goes together with the text above its table leaves one in the rows that stay.
  function splitAtEnd({startContainer, endContainer: end}) {
    const last = (end.nodeType === 1 ? end : end.parentElement).closest('td,th'), table = last?.closest('table');
    if (!table || last.nextElementSibling || table.contains(startContainer) || isInField(last)) return;
    const cells = grid(table), at = rowsOf(table).indexOf(last.parentNode);
    for (const cell of new Set(cells[at])) if (cell && cell !== last && cell === cells[at + 1]?.[cells[at].indexOf(cell)]) split(table, place(cells, cell), cell);
  }

  // Where a cell spans several rows: the engine would take away those that it has emptied, and the others would move aside.
  editor.clearCells = () => {
    const range = document.getSelection().getRangeAt(0), {startContainer, startOffset, endContainer, endOffset} = range;
    splitAtEnd(range);
    const around = range.commonAncestorContainer, table = (around.nodeType === 1 ? around : around.parentElement).closest('table,td,th');
    if (table?.localName !== 'table' || !grid(table).some((row, r) =>
      range.intersectsNode(rowsOf(table)[r]) && row.some(cell => cell && cell.rowSpan !== 1))) return false;
    const says = part => String(part).trim() || part.cloneContents().querySelector('img,hr,input');
    const parts = [...table.rows].flatMap(row => [...row.cells]).filter(cell => range.intersectsNode(cell)).map(cell => {
      const part = document.createRange();
      part.selectNodeContents(cell);
      if (cell.contains(startContainer)) part.setStart(startContainer, startOffset);
      if (cell.contains(endContainer)) part.setEnd(endContainer, endOffset);
      return {cell, part};
    }).filter(({part}) => says(part));
    if (!parts.length) return false;
    const isEmpty = cell => !cell.textContent.trim() && !cell.querySelector('img,hr,input');
    for (const {cell, part} of parts) {
      if (isInField(cell)) {
        cell.parentNode.remove();
        continue;
      }
      part.deleteContents();
      if (isEmpty(cell)) part.insertNode(document.createTextNode('\u00a0'));
    }
    const {part: first, cell: {parentNode: stays}} = parts.find(({cell}) => cell.isConnected) || parts[0];
    if (stays.isConnected) document.getSelection().setPosition(first.startContainer, first.startOffset);
    for (const row of new Set(parts.map(({cell}) => cell.parentNode)))
      if (row !== stays && row.isConnected && [...row.cells].every(isEmpty)) deleteRow(table, rowsOf(table).indexOf(row));
    return true;
  };

  // The smallest rectangle around the cells that cuts none in two.
  function areaAround(cells, chosen) {
    const places = cells.flatMap((row, r) => row.map((cell, c) => chosen.has(cell) ? {r, c} : null)).filter(Boolean);
    const [top, left] = [Math.min(...places.map(p => p.r)), Math.min(...places.map(p => p.c))];
    const [bottom, right] = [Math.max(...places.map(p => p.r)), Math.max(...places.map(p => p.c))];
    const all = new Set(cells.slice(top, bottom + 1).flatMap(row => row.slice(left, right + 1)).filter(Boolean));
    return all.size > chosen.size ? areaAround(cells, all) : {all: [...all], rows: bottom - top + 1, columns: right - left + 1};
  }

  // From the first cell to the last one: selected text also touches what stands beside them.
  function selectedArea() {
    const table = around('table'), selection = document.getSelection();
    if (!table || !selection.rangeCount) return {all: []};
    const own = [...table.querySelectorAll('td,th')].filter(cell => cell.closest('table') === table && !isInField(cell));
    const ends = [selection.anchorNode, selection.focusNode].map(node => own.find(cell => cell.contains(node)));
    const chosen = ends.every(Boolean) ? ends : own.filter(cell => selection.containsNode(cell, true));
    return chosen.length ? areaAround(grid(table), new Set(chosen)) : {all: []};
  }
  const selectedCells = () => selectedArea().all;

  function merge() {
    const {all, rows, columns} = selectedArea();
    const [into, ...others] = all, table = into.closest('table');
    if (holdsCells([...table.rows].slice(into.parentNode.rowIndex, others.at(-1).parentNode.rowIndex))) return;
    const isEmpty = cell => !cell.textContent.trim() && !cell.querySelector('img');
    for (const cell of others) {
      if (isEmpty(into)) into.replaceChildren(...cell.childNodes);
      else if (!isEmpty(cell)) into.append(document.createElement('br'), ...cell.childNodes);
      cell.remove();
    }
    span(into, 'colspan', columns);
    span(into, 'rowspan', rows);
    deleteUnused(table);
    goToEnd(into); // cells that weren't chosen may stand between the ends of the selection now
  }

  // Copied cells take the places of the chosen ones and of empty ones beside these; for the others rows and columns are added.
  // Where only the caret stands among words, they come as rows of their own. They would come as a table into the first cell.
  editor.fillCells = (copied, isOwn) => {
    const source = copied.querySelector('table'), {all, rows, columns} = selectedArea(), table = around('table');
    if (!source || !all.length || copied.textContent.trim() !== source.textContent.trim() || isLayout(table)) return false;
    if (source.querySelector('table,.' + FieldClass) || isForLayout(source)) return false; // a row for some stays one
    const places = grid(source), width = Math.max(...places.map(row => row.length)), isOne = places.length === 1 && width === 1;
    const chosen = document.getSelection(), words = all[0].textContent.trim(), isCaret = all.length === 1, fewLetters = 80;
    if (!width || (isCaret && (words.length > fewLetters || table.querySelectorAll('td,th').length === 1))) return false; // a text
    if (isCaret && isOne) return !isOwn && (editor.commands.InsertHTML(source.querySelector('td,th').innerHTML.trim()), true);

    const isEmpty = cell => !cell.textContent.trim() && !cell.querySelector('img');
    const isFree = cell => !cell || (cell.colSpan === 1 && cell.rowSpan === 1 && (isEmpty(cell) || (isCaret
      ? cell === all[0] && !chosen.isCollapsed && String(chosen).trim() === words && !cell.querySelector('img') : all.includes(cell))));
    const cells = grid(table), size = Math.max(...cells.map(row => row.length)), {r, c} = place(cells, all[0]);
    const [down, across] = isOne ? [rows, columns] : [places.length, width];
    const areFree = (down, across) => cells.slice(r, r + down).every(row => row.slice(c, c + across).every(isFree));
    const isBelow = !areFree(isCaret ? down : rows, isCaret ? across : columns);
    const isWithin = !isBelow && areFree(down, across), left = isBelow ? Math.max(0, Math.min(c, size - across)) : c;
    const more = isBelow || isWithin ? left + across - size : across - columns;
    if (more > 0 && holdsCells(table.rows)) return true;
    editor.step(() => {
      let top = r, end = isWithin ? cells.length : r + rows;
      if (isBelow) {
        while (cells[end]?.some((cell, x) => cell && cell === cells[end - 1][x])) ++end;
        top = end;
      }
      for (; end < top + down; ++end) insertRow(table, end - 1);
      for (let x = 0; x < more; ++x) insertColumn(table, (isBelow || isWithin ? size : c + columns) + x - 1);
      const filled = grid(table).slice(top, top + down).map(row => row.slice(left, left + across));
      filled.forEach((row, y) => row.forEach((cell, x) => {
        const other = isOne ? places[0][0] : places[y][x], isAgain = !isOne && other && (other === places[y][x - 1] || other === places[y - 1]?.[x]);
        cell.innerHTML = other && !isAgain && !isEmpty(other) ? other.innerHTML : '&nbsp;';
      }));
      goToEnd(filled.at(-1).at(-1));
    });
    return true;
  };

  function split(table, {r, c}, cell) {
    const cells = grid(table), [width, height] = [cell.colSpan, cell.rowSpan];
    if (width === 1 && height === 1) { // the other cells of the column grow
      if (holdsCells(table.rows)) return;
      for (const other of new Set(cells.map(row => row[c]))) if (other && other !== cell) span(other, 'colspan', other.colSpan + 1);
      return cell.after(emptyCell(cell));
    }
    span(cell, 'colspan', 1);
    span(cell, 'rowspan', 1);
    for (let y = r; y < Math.min(r + height, cells.length); ++y)
      for (let x = c; x < c + width; ++x) if (x !== c || y !== r) putCell(table, cells, y, c + width, emptyCell(cell));
  }

  // Of a field's row also beside its words: the next cell around may be another table's.
  editor.cell = () => around('.' + FieldClass)?.cells[0] || around('td,th');
  // Tables that lay out the page have no cells for people: what stands there is a text of its own.
  const isForLayout = table => /^(presentation|none)$/i.test(table.getAttribute('role') || '');
  const isLayout = table => isForLayout(table) || !!table.querySelector('table') ||
    (table.querySelectorAll('td,th').length === 1 && !!table.parentElement.closest('table'));
  editor.isLayout = isLayout;
  // What is typed takes the place of its words. The mouse chooses from there on: the engine would move them.
  let chosenCell = null;
  const chooseCell = cell => document.getSelection().selectAllChildren(chosenCell = cell);
  document.addEventListener('mousedown', event => {
    const selection = document.getSelection(), isChosen = chosenCell && selection.anchorNode === chosenCell && selection.focusNode === chosenCell;
    if (isChosen && !event.button && !event.shiftKey) selection.collapseToStart();
    chosenCell = null;
  }, true);
  // Down and Up go on in the same column, and from the last row out of the table. The engine goes to the cell beside.
  document.addEventListener('keydown', event => {
    const isDown = event.key === 'ArrowDown', selection = document.getSelection(), cell = editor.cell(), table = cell?.closest('table');
    if ((!isDown && event.key !== 'ArrowUp') || event.shiftKey || event.ctrlKey || event.altKey || event.metaKey || event.defaultPrevented) return;
    if (!table || !selection.isCollapsed || isInField(cell) || isLayout(table)) return;
    event.preventDefault();
    const {focusNode: node, focusOffset: offset} = selection, go = () => selection.modify('move', isDown ? 'forward' : 'backward', 'line');
    go();
    if (cell.contains(selection.focusNode)) return;
    const cells = grid(table), {r, c} = place(cells, cell), next = cells[isDown ? r + cell.rowSpan : r - 1]?.[c];
    if (next?.contains(selection.focusNode)) return;
    if (next) return next.textContent.trim() ? (selection.selectAllChildren(next), isDown ? selection.collapseToStart() : selection.collapseToEnd()) : chooseCell(next);
    if (!table.contains(selection.focusNode)) return;
    const all = [...table.querySelectorAll('td,th')];
    selection.selectAllChildren(isDown ? all.at(-1) : all[0]);
    isDown ? selection.collapseToEnd() : selection.collapseToStart();
    go();
    if (table.contains(selection.focusNode)) selection.setPosition(node, offset);
  });
  // Tab goes on to the next cell, as everywhere; behind the last one the table grows by a row.
  document.addEventListener('keydown', event => {
    const cell = editor.cell();
    if (event.key !== 'Tab' || event.ctrlKey || event.altKey || !cell || isLayout(cell.closest('table'))) return;
    event.preventDefault();
    const table = cell.closest('table'), isOwn = other => !isInField(other) && !isGap(other), next = () => {
      const cells = [...table.rows].flatMap(row => [...row.cells]), at = cells.indexOf(cell);
      return event.shiftKey ? cells.slice(0, at).findLast(isOwn) : cells.slice(at + 1).find(isOwn);
    };
    if (!next() && !event.shiftKey) editor.commands.TableInsertRow();
    if (next()) chooseCell(next());
  });
  // Nobody writes in a field's row: one goes on below it.
  document.addEventListener('keydown', event => {
    const field = event.key === 'Enter' && around('.' + FieldClass);
    if (!field) return;
    event.preventDefault();
    editor.commands.TableInsertRow();
    chooseCell(field.nextElementSibling?.cells[0] || field.cells[0]);
  });

  // Where the row or the cell with the caret goes, the engine would go on in a field's row. What is typed next takes the place
  // of no cells.
  function stayIn(table, at, run) {
    run(at);
    const selection = document.getSelection(), range = selection.rangeCount && selection.getRangeAt(0);
    if (range && table.contains(range.startContainer) && ![...table.querySelectorAll('td,th')].some(cell => cell.contains(range.commonAncestorContainer)))
      selection.collapseToStart();
    const {focusNode: node, isCollapsed} = selection;
    if (!table.isConnected || !isCollapsed || !/^(table|thead|tbody|tfoot|tr)$/.test(node?.localName)) return;
    const rows = grid(table), row = rows[Math.min(at.r, rows.length - 1)], cell = row?.[Math.min(at.c, row.length - 1)];
    cell ? goToEnd(cell) : goBehind(table);
  }
  const onTable = (run, onField = () => {}) => () => {
    const cell = editor.cell(), table = cell?.closest('table');
    if (table) editor.step(() => isInField(cell) ? onField(table) : stayIn(table, place(grid(table), cell), at => run(table, at, cell)));
  };
  const refuse = table => holdsCells(table.rows);
  const onCells = run => onTable((table, at, cell) => refuse(table) || run(table, at, cell), refuse);
  const resize = (table, rows, columns) => {
    while (rowsOf(table).length < rows) insertRow(table, rowsOf(table).length - 1);
    while (rowsOf(table).length > rows && rowsOf(table).length > 1) deleteRow(table, rowsOf(table).length - 1);
    const width = () => Math.max(0, ...grid(table).map(row => row.length));
    if (width() === columns || holdsCells(table.rows)) return;
    while (width() < columns) insertColumn(table, width() - 1);
    while (width() > columns && width() > 1) deleteColumn(table, width() - 1);
  };
  Object.assign(editor.commands ||= {}, {
    TableInsertRow: onTable((table, at) => insertRow(table, at.r), insertRowBelowField),
    TableInsertColumn: onCells((table, at) => insertColumnWithGap(table, at.c)),
    TableInsertCell: onCells((table, at, cell) => cell.after(emptyCell(cell))),
    TableDeleteRow: onTable((table, at) => (deleteRow(table, at.r), deleteUnused(table)), editor.removeField),
    TableDeleteColumn: onCells((table, at) => deleteColumnWithGap(table, at.c)),
    TableDeleteCell: onCells((table, at, cell) => (cell.remove(), deleteUnused(table))),
    TableMergeCells: () => selectedCells().length > 1 && editor.step(merge),
    TableSplitCell: onTable(split, refuse),
    AlterTable: (rows, columns, changes) => around('table') && editor.step(() => {
      const table = around('table');
      editor.commands.SetAttributes(changes);
      stayIn(table, {r: rows, c: 0}, () => resize(table, rows, columns));
    }),
    InsertTable: (rows, columns, table, cell) => editor.step(() => {
      const row = '<tr>' + `<td${cell}>&nbsp;</td>`.repeat(columns) + '</tr>', font = fontOfText();
      editor.commands.InsertHTML(`<table${table}><tbody>${row.repeat(rows)}</tbody></table>`);
      const made = around('table'), first = made?.rows[0]?.cells[0];
      if (!first) return;
      for (const each of made.querySelectorAll('td')) Object.assign(each.style, font);
      editor.goOnBelow(made);
      chooseCell(first);
      first.scrollIntoView({block: 'nearest'});
    }),
  });
  // The row and those that share a cell with it.
  editor.rowsWith = row => {
    const table = row.closest('table'), cells = grid(table), own = cells[rowsOf(table).indexOf(row)]?.filter(Boolean);
    return own?.length ? [...new Set(areaAround(cells, new Set(own)).all.map(cell => cell.parentNode))] : [row];
  };
  editor.selectedCells = selectedCells;
  editor.tableSize = table => ({rows: rowsOf(table).length, columns: Math.max(0, ...grid(table).map(row => row.length))});
})(globalThis.editor ||= {});
