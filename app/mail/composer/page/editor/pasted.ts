/** What another program put on the clipboard, in the form in which a mail can carry it to any reader. */
import { inert, withoutTheme } from './dom.ts';

/** Wider than this, a picture or a table would push the text of a mail out of the reader's window. */
const widest = 600;

/** The looks that belong to the words. Fonts, line heights and what ties a text to its page stay behind. */
const carried =
  /^(?:color|background-color|display|font-(?:size|style|weight)|text-(?:align|indent|decoration.*)|vertical-align|list-style-type|float|(?:border|margin|padding)-.*|(?:max-)?width|height)$/;

export function pastedHtml(content: string): string {
  const body = withoutTheme(inert(content));
  for (const line of wordsListLines(body)) intoList(line);
  applyStyleSheets(body);
  for (const element of body.querySelectorAll<HTMLElement>('[style]')) keepOwnLook(element);
  for (const picture of body.querySelectorAll('img')) fitPicture(picture);
  for (const name of body.querySelectorAll('dt:has(+ dd)')) joinFact(name);
  for (const element of body.querySelectorAll('*')) forgetPage(element);
  // Without a line below it, whatever is typed next would land in the table's last cell.
  if (lastBlock(body)?.localName === 'table') body.append(inert('<div><br></div>').firstChild!);
  return body.innerHTML;
}

/** A fact takes one line, as in "Phone: 555 0148". */
function joinFact(name: Element): void {
  const line = document.createElement('div');
  line.append(`${name.textContent.trim()}: `, ...(name.nextElementSibling?.childNodes ?? []));
  name.nextElementSibling?.remove();
  name.replaceWith(line);
}

/** The marks by which another page finds its parts mean something else in this one. Somebody's signature becomes words of this mail. */
function forgetPage(element: Element): void {
  for (const name of element.getAttributeNames())
    if (/^(?:class|id|role|tabindex|title|aria-|data-(?!zv|blocked))/.test(name)) element.removeAttribute(name);
}

function lastBlock(body: HTMLElement): Element | null {
  let last = body.lastElementChild;
  while (last?.localName === 'div' && last.lastElementChild) last = last.lastElementChild;
  return last;
}

/** The entries of Word's lists are paragraphs, each with its bullet or number typed in front. */
const wordsListLines = (body: HTMLElement): HTMLElement[] =>
  [...body.querySelectorAll<HTMLElement>('p[style*="mso-list"]')].filter((line) => markerOf(line));

const markerOf = (line: HTMLElement): HTMLElement | null =>
  line.querySelector('[style*="mso-list:Ignore" i], [style*="mso-list: Ignore" i]');

/** Makes such a paragraph an entry of the list that ends above it, or of a new one. */
function intoList(line: HTMLElement): void {
  const marker = markerOf(line);
  const number = /^\W*(\w{1,4})[.)]/.exec(marker?.textContent ?? '')?.[1];
  const kind = number ? 'ol' : 'ul';
  marker?.remove();
  const entry = document.createElement('li');
  entry.append(...line.childNodes);

  const level = Number(/mso-list:[^;]*level(\d)/i.exec(line.getAttribute('style') ?? '')?.[1] ?? 1);
  const above = line.previousElementSibling;
  let list = above?.matches('ul, ol') ? above : null;
  for (let depth = 1; list && depth < level; depth++) {
    const parent: Element | null = list.lastElementChild;
    const inner: Element | null | undefined = parent?.lastElementChild;
    list = inner?.matches('ul, ol') ? inner : (parent?.appendChild(document.createElement(kind)) ?? null);
  }
  if (list?.localName !== kind) {
    const begun = document.createElement(kind);
    if (Number(number) > 1) begun.setAttribute('start', String(Number(number)));
    if (list && level > 1) list.after(begun);
    else line.before(begun);
    list = begun;
  }
  list.append(entry);
  line.remove();
}

/** HTML as it was written elsewhere, with the looks of its style sheets on its elements. */
export function withStylesInline(content: string): string {
  if (!/<style\b/i.test(content)) return content;
  const body = inert(content);
  applyStyleSheets(body);
  return body.innerHTML;
}

/** Spreadsheets and newsletters keep their colours and lines in a style sheet, which no mail program takes over. */
function applyStyleSheets(body: HTMLElement): void {
  const sheet = new CSSStyleSheet();
  const sheets = [...body.querySelectorAll('style')].map(({ textContent }) => textContent.replace(/<!--|-->/g, ''));
  sheet.replaceSync(sheets.join('\n'));
  // The last rule goes first: what a rule says stands before, and so gives way to, what is there already.
  for (const rule of [...sheet.cssRules].toReversed()) {
    if (!(rule instanceof CSSStyleRule) || rule.selectorText.includes(':')) continue;
    for (const element of body.querySelectorAll(rule.selectorText))
      element.setAttribute('style', `${rule.style.cssText}${element.getAttribute('style') ?? ''}`);
  }
}

function keepOwnLook(element: HTMLElement): void {
  const { style } = element;
  const isCell = element.matches('table, tr, td, th');
  // Word moves its bullets out of a margin that stands in a style sheet.
  if (style.textIndent.startsWith('-')) style.marginLeft ||= '36pt';
  for (const name of Array.from(style)) {
    const isRoom = /^(?:(?:max-)?width|height|float|padding-.*)$/.test(name);
    if (!carried.test(name) || (isRoom && !isCell && !element.matches('img, a'))) style.removeProperty(name);
  }
  // A page lays its parts out beside one another, as few mail programs do.
  if (!/^(?:none|block|inline-block)$/.test(style.display)) style.display = '';
  if (isCell && Number.parseFloat(style.width) > widest) style.width = '100%';
  if (isTextSize(style.fontSize)) style.fontSize = '';
  const isFilled = element.matches('tr, td, th, a') && !/^(?:transparent|initial)$/.test(style.backgroundColor);
  if (isGrey(style.backgroundColor) && !isFilled) style.backgroundColor = '';
  // Light words were written on a dark page, which stays behind; dark ones are what a mail has anyway.
  if (isGrey(style.color) && !element.closest('[style*="background-color"], [bgcolor]')) style.color = '';
  if (!style.length) element.removeAttribute('style');
}

/** Whether words have about the size that a mail's own have. */
function isTextSize(size: string): boolean {
  const pixels = Number.parseFloat(size) * (size.endsWith('pt') ? 4 / 3 : 1);
  return /p[tx]$/.test(size) && pixels > 11 && pixels < 19;
}

/** Whether a colour is none to speak of: black, white, or what a page's ground and its plain words have. */
function isGrey(colour: string): boolean {
  if (/^(?:black|white|windowtext|transparent|inherit|initial)$/i.test(colour)) return true;
  const parts = colour.match(/[\d.]+/g)?.map(Number) ?? [];
  const [red = 0, green = 0, blue = 0, opacity = 1] = parts;
  return parts.length > 2 && (opacity === 0 || Math.max(red, green, blue) - Math.min(red, green, blue) < 40);
}

function fitPicture(picture: HTMLImageElement): void {
  const [width = 0, height = 0] = ['width', 'height'].map((side) => Number.parseFloat(picture.getAttribute(side) ?? ''));
  const isCounter = width === 1 || height === 1;
  // A picture among another program's own files would reach no reader.
  const address = picture.dataset['blockedSrc'] ?? picture.getAttribute('src') ?? '';
  if (isCounter || !/^(?:https?|data|cid|blob):|^\//i.test(address)) return picture.remove();
  if (!(width > widest || Number.parseFloat(picture.style.width) > widest)) return;
  picture.removeAttribute('height');
  picture.removeAttribute('style');
  picture.setAttribute('width', String(widest));
}
