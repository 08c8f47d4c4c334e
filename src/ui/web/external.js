// Makes `window.external` of the program's pages. `host` holds the names of its methods and properties and
// the page's own number, which asking calls carry.
(function (host) {
  const ask = window.prompt.bind(window), stored = {};
  const find = (list, name) => list.find(known => known.toLowerCase() === name.toLowerCase());

  // The program can't look into the page during a call, so each call brings what the fields hold.
  function fields() {
    const values = {};
    for (const e of document.querySelectorAll('input[id],select[id],textarea[id]'))
      values[e.id] = e.type === 'checkbox' || e.type === 'radio' ? e.checked : e.value;
    return values;
  }

  function setOptions(select, options) {
    const own = [...select.options].filter(option => option.value.startsWith('-'));
    select.replaceChildren(...options.map(([value, text]) => new Option(text, value)), ...own);
  }

  function change(changes) {
    for (const [id, property, value] of changes || []) {
      const element = document.getElementById(id);
      if (!element) console.error('no element ' + id);
      else if (property === 'options') setOptions(element, value);
      else element[property] = value;
    }
  }

  function send(kind, name, args, asking) {
    const call = JSON.stringify({kind, name, form: fields(),
      args: args.map(a => a instanceof Element ? a.id : a === undefined ? null : a)});
    let answer;
    if (asking) {
      const request = new XMLHttpRequest();
      request.open('GET', '/call?' + host.page + '&' + encodeURIComponent(call), false);
      request.send();
      answer = request.status === 200 || request.status === 0 ? request.responseText : null;
    } else answer = ask('\u0001external', call);
    if (!answer) throw new Error('external.' + name + ' failed');
    const {r, ops, err} = JSON.parse(answer);
    change(ops);
    if (err) throw new TypeError(err);
    return r;
  }

  const external = new Proxy({}, {
    get(_, name) {
      if (typeof name !== 'string') return undefined;
      if (name.toLowerCase() in stored) return stored[name.toLowerCase()];
      if (find(host.properties, name)) return send('get', name, []);
      if (find(host.methods, name)) return (...args) => send('call', name, args, !!find(host.asking, name));
      return undefined;
    },
    set(_, name, value) {
      if (typeof value === 'function') stored[name.toLowerCase()] = value;
      else send('set', name, [value]);
      return true;
    }
  });
  Object.defineProperty(window, 'external', {value: external, configurable: true});
  // A key that means nothing comes behind all that was typed.
  let marks = 0;
  addEventListener('keydown', event => {
    if (event.key !== 'F24') return;
    event.stopImmediatePropagation();
    ++marks;
  }, true);
  Object.defineProperty(window, '__program', {value: {
    change,
    marks: () => marks,
    fire(name, args) {
      const run = stored[name.toLowerCase()];
      if (!run) throw new Error('no function in external.' + name);
      const result = run(...args);
      return {r: result === undefined ? null : result};
    }
  }});
})
