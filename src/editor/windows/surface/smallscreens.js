// How a template looks on phones stands in its style sheet. Parts of it that come into another message bring the rules for
// their classes along; all other looks are copied into their tags.
(editor => {
  const inMedia = () => [...document.querySelectorAll('style')].flatMap(({sheet}) => [...sheet?.cssRules || []])
    .filter(rule => rule instanceof CSSMediaRule && !/^print$/.test(rule.conditionText));
  // "td.column" or "td[class=column]"
  const named = /(\.|\[class[~|^$*]?=["']?)(-?[_a-z\u0080-\uffff][\w\u0080-\uffff-]*)/gi;
  const namesIn = selector => [...selector.matchAll(named)].map(([, , name]) => name);

  // [media, selector, declarations]
  editor.smallScreenRules = () => inMedia().flatMap(({conditionText, cssRules}) => [...cssRules].flatMap(rule =>
    (rule.selectorText || '').split(',').map(part => [conditionText, part.trim(), rule.style?.cssText])))
    .filter(([, selector]) => namesIn(selector).length);

  editor.bringRules = (part, copied) => {
    const classes = new Set([...part.querySelectorAll('[class]')].flatMap(e => [...e.classList]));
    const needed = copied.filter(([, selector]) => namesIn(selector).every(name => classes.has(name)));
    const names = new Set(needed.flatMap(([, selector]) => namesIn(selector)));
    const known = new Set(editor.smallScreenRules().map(String)), styles = [...document.querySelectorAll('style')];
    const used = new Set([...styles.flatMap(style => namesIn(style.textContent)),
                          ...[...document.querySelectorAll('[class]')].flatMap(e => [...e.classList])]);
    // What has the same names here keeps its looks.
    for (let number = 1;; ++number) {
      const here = name => number > 1 && names.has(name) ? `${name}-${number}` : name;
      const rules = needed.map(([media, selector, looks]) => [media, selector.replace(named, (_, sign, name) => sign + here(name)), looks]);
      const isKnown = rules.every(rule => known.has(String(rule)));
      if (!isKnown && [...names].some(name => used.has(here(name)))) continue;
      if (number > 1) for (const e of part.querySelectorAll('[class]')) e.className = [...e.classList].map(here).join(' ');
      if (isKnown) return;
      const sheet = document.createElement('style');
      for (const media of new Set(rules.map(([media]) => media)))
        sheet.append(`\n@media ${media} {\n${rules.filter(rule => rule[0] === media).map(([, selector, looks]) => `  ${selector} { ${looks} }\n`).join('')}}\n`);
      return document.head.append(sheet);
    }
  };
})(globalThis.editor ||= {});
