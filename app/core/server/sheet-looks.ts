/** The looks that may move from a style sheet to its elements: those of words, buttons and cells, and what is not to be seen. */
const carried =
  /^(?:color|background(?:-color)?|border(?:-[\w-]+)?|padding(?:-\w+)?|text-(?:align|decoration)|font-weight|display\s*:\s*none)\b/i;
/** What words have without any style. Said once more, it would take a plain letter for one with colours of its own. */
const plain = /^color\s*:\s*(?:windowtext|black|#000(?:000)?|inherit|initial)\b/i;
/** Word writes its own classes into every letter. */
const ofWord = /\.(?:Mso|EmailStyle)/;
const longestSheets = 100_000;
/** Of one element. A sheet that says it of thousands would keep the server busy. */
const longestLook = 500;

/** The rules of a sheet that hold everywhere. Those in a block of their own are for phones, print or another program. */
function* rulesOf(css: string): Generator<[selector: string, style: string]> {
  let [depth, from, selector] = [0, 0, ''];
  for (const { 0: brace, index } of css.matchAll(/[{}]/g)) {
    const text = css.slice(from, index);
    from = index + 1;
    if (brace === '{' && depth++ === 0) selector = text.slice(text.lastIndexOf(';') + 1).trim();
    if (brace === '}' && depth > 0 && --depth === 0 && !selector.startsWith('@')) yield [selector, text];
  }
}

/**
 * What the style sheets of a mail say of an element, by its name, its classes and its id. The sheets themselves can't stand in the
 * app's page. A rule that asks for more than the element itself is left out.
 */
export function sheetLooks(html: string): (tag: string, classes?: string, id?: string) => string {
  const looks = new Map<string, string>();
  const sheets = Array.from(
    html.slice(0, longestSheets).matchAll(/<style\b[^>]{0,200}>([^<]*(?:<(?!\/style)[^<]*)*)/gi),
    ([, css = '']) => css,
  );
  for (const [selectors, style] of rulesOf(sheets.join('\n').replace(/\/\*.*?(?:\*\/|$)|<!--|-->/gs, ' '))) {
    const declarations = style.split(';').map((declaration) => declaration.trim());
    const look = declarations.filter((declaration) => carried.test(declaration) && !plain.test(declaration));
    if (!look.length) continue;
    for (const selector of selectors.split(',').map((one) => one.trim()))
      if (/^[\w-]*(?:[.#][\w-]+)?$/.test(selector) && !ofWord.test(selector))
        looks.set(selector, `${looks.get(selector) ?? ''}${look.join(';')};`.slice(-longestLook));
  }
  if (!looks.size) return () => '';
  return (tag, classes = '', id = '') => {
    const names = classes.slice(0, longestLook).split(/\s+/).filter(Boolean);
    const selectors = [tag, ...names.map((name) => `.${name}`), ...names.map((name) => `${tag}.${name}`), id && `#${id}`];
    return selectors
      .map((selector) => looks.get(selector) ?? '')
      .join('')
      .slice(-longestLook);
  };
}
