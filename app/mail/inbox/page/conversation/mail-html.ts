/** A mail's HTML on its way into a bubble or a quote. It is read in a document of its own, where nothing loads or runs. */
import { cleanHtml } from '#core/page/clean-html.ts';
import { unwrap } from '#mail/filing/shared/links.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { lettersOf } from '../../shared/turns/names.ts';
import { _zvTurnCutIndex } from '../../shared/turns/trimming.ts';

function parsed(markup: string): HTMLElement {
  return new DOMParser().parseFromString(`<body>${markup}`, 'text/html').body;
}

const blocks = /^(?:br|p|div|tr|li|h[1-6]|table|blockquote|hr|pre)$/;

/** The text of an element in lines, and where each of its text nodes begins in it. */
function linesOf(root: Element): { text: string; starts: [Text, number][] } {
  const starts: [Text, number][] = [];
  let text = '';
  const walk = (node: Node): void => {
    if (node.nodeType === Node.TEXT_NODE) {
      const words = (node as Text).data.replace(/[\s\u200b\u200c]+/g, ' ');
      starts.push([node as Text, text.length]);
      text += !text || /\s$/.test(text) ? words.trimStart() : words;
    }
    const name = (node as Element).localName ?? '';
    if (/^(?:style|script|head|title)$/.test(name)) return;
    const isBlock = blocks.test(name);
    if (name === 'br' || (isBlock && !text.endsWith('\n'))) text += '\n';
    node.childNodes.forEach(walk);
    if (isBlock && !text.endsWith('\n')) text += '\n';
    else if (/^t[dh]$/.test(name)) text += ' ';
  };
  walk(root);
  return { text, starts };
}

/** The words of HTML as plain text. */
export function wordsOf(markup: string): string {
  return linesOf(parsed(markup))
    .text.replace(/ {2,}/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** The plain body of a mail that came as HTML alone. */
export function _zvMailBodyText({ bodyHtml = '' }: Pick<InboxMessage, 'bodyHtml'>): string {
  return wordsOf(bodyHtml).slice(0, 20_000);
}

/** Lists that were pasted from a document are paragraphs, told by their style alone. */
const listItems = 'li, p[style*="mso-list:l"]';

/** A mail's text with a bullet before each line that is an item of a list in its HTML. */
export function withBullets(text: string, markup: string = ''): string {
  const keyOf = (line: string): string => lettersOf(line.replace(/^\s*\d+[.)]/, ''));
  const found = parsed(markup).querySelectorAll(listItems);
  const items = new Set(Array.from(found, (item) => keyOf(linesOf(item).text.trim().split('\n', 1)[0]!)));
  items.delete('');
  const isItem = (line: string): boolean => items.has(keyOf(line));
  return items.size ? text.replace(/^.+$/gm, (line) => (isItem(line) ? `• ${line.trim()}` : line)) : text;
}

const listMark = /^\s*(?:\d+[.)]|[-–•*·])\s/m;

/** Whether a table stands among a sender's words, or a list whose marks their text has lost. One in a signature is no design. */
export function holdsRows(markup: string, text: string): boolean {
  const said = lettersOf(text);
  const isSaid = (row: Element): boolean => lettersOf(row.textContent) !== '' && said.includes(lettersOf(row.textContent));
  const rowsOf = (whole: Element): Element[] => [...whole.querySelectorAll('li, tr:has(> :nth-child(2))')].filter(isSaid);
  const kinds = listMark.test(text) ? 'table' : 'table, ul, ol';
  return [...parsed(markup).querySelectorAll(kinds)].some((whole) => rowsOf(whole).length > 1);
}

/** Makes the words of a mail's text lead where they lead in its HTML. */
export function linkWords(shown: Element, markup: string): void {
  const body = parsed(markup);
  const { text, starts } = linesOf(body);
  for (const link of body.querySelectorAll('a[href^="http" i]')) {
    const words = link.textContent.replace(/\s+/g, ' ').trim();
    const [, start = 0] = starts.find(([node]) => node.data.trim() && link.contains(node)) ?? [];
    // "here" may stand elsewhere, too.
    const before = text.slice(text.lastIndexOf('\n', start - 1) + 1, start).slice(-20) || '\n';
    const walker = document.createTreeWalker(shown, NodeFilter.SHOW_TEXT);
    for (let node = walker.nextNode() as Text | null; words && node; node = walker.nextNode() as Text | null) {
      const at = `\n${node.data}`.indexOf(before + words) + before.length - 1;
      if (at < before.length - 1 || node.parentElement?.closest('a')) continue;
      const range = document.createRange();
      range.setStart(node, at);
      range.setEnd(node, at + words.length);
      const href = link.getAttribute('href') ?? '';
      const anchor = Object.assign(document.createElement('a'), { href, target: '_blank', rel: 'noopener noreferrer' });
      range.surroundContents(anchor);
      // Outlook's plain text also has the address behind the words.
      const [blank, written] = [anchor.nextSibling, anchor.nextElementSibling];
      if (blank?.textContent === ' ' && written?.getAttribute('href') === unwrap(href)) [blank, written].forEach((one) => one.remove());
      break;
    }
  }
}

/** Cuts HTML where the same mail's text would be cut: at its quoted history, or at the letterhead of its signature. */
export function _zvStripEmbeddedHistoryHtml(markup: string): string {
  const body = parsed(markup);
  const { text, starts } = linesOf(body);
  const cut = _zvTurnCutIndex(text);
  const [node, start = 0] = (cut >= 0 && starts.findLast(([, at]) => at <= cut)) || [];
  if (!node) return markup;
  const rest = body.ownerDocument.createRange();
  rest.setStart(node, Math.max(0, node.data.indexOf(text.slice(cut, cut + 4), cut - start)));
  rest.setEnd(body, body.childNodes.length);
  rest.deleteContents();
  return body.innerHTML;
}

/** Whether the cut took lines of the sender's own away: answers that stand between or below what they quote. */
export function lacksWords(cut: string, whole: string, text: string): boolean {
  const [left, all] = [cut, whole].map((markup) => lettersOf(wordsOf(markup))) as [string, string];
  const lines = text.split('\n').map(lettersOf);
  return lines.some((line) => !left.includes(line) && all.includes(line));
}

/** Whether a note of the user's own is more than plain words; one picture is enough. */
export function _zvNoteIsRich(markup: string): boolean {
  return /<(?:img|table|ul|ol|h[1-6]|b|strong|i|em|u|a)[\s>]/i.test(markup);
}

const isBare = (element: Element): boolean => !element.textContent.trim() && !element.matches('img') && !element.querySelector('img');

/** Without pictures whose part is gone, counting pixels, and the frames and rules that were left standing around nothing. */
export function _zvDropDeadDecor(markup: string): string {
  const body = parsed(markup);
  for (const picture of body.querySelectorAll('img')) {
    const isPixel = ['width', 'height'].every((side) => /^[01](?:px)?$/.test(picture.getAttribute(side) ?? ''));
    if (isPixel || !/^(?:data:image\/|https?:)/i.test(picture.getAttribute('src') ?? '')) picture.remove();
  }
  for (const frame of body.querySelectorAll('a, table, blockquote')) if (isBare(frame)) frame.remove();
  for (let parent: Element | null = body; parent; parent = parent.lastElementChild) {
    while (parent.lastChild && isBareEnd(parent.lastChild)) parent.lastChild.remove();
  }
  return body.innerHTML;
}

function isBareEnd(node: Node): boolean {
  return node.nodeType === Node.ELEMENT_NODE ? isBare(node as Element) : !node.textContent?.trim();
}

/** Makes designed mail sit in a bubble: cleaned, in the bubble's font, no wider than it, and with no hold on the app's styles. */
export function _zvRichNormalize(markup: string, pictures: 'shown' | 'blocked' = 'shown'): string {
  const body = parsed(cleanHtml(markup, { pictures }).text);
  for (const element of body.querySelectorAll<HTMLElement>('*')) {
    if (element.hasAttribute('data-blocked-src')) element.replaceWith(element.getAttribute('alt') ?? '');
    for (const name of element.getAttributeNames()) {
      if (/^(?:class|contenteditable|face|tabindex|data-.*)$/.test(name)) element.removeAttribute(name);
    }
    for (const property of ['font-family', 'min-width', 'white-space']) element.style?.removeProperty(property);
    if (element.matches('img, table')) element.style.maxWidth = '100%';
    if (element.matches('a')) Object.assign(element, { target: '_blank', rel: 'noopener noreferrer' });
  }
  return body.innerHTML;
}

const isBlank = (node: Node): boolean =>
  !node.textContent?.trim() &&
  (node.nodeType === Node.TEXT_NODE ||
    ((node as Element).matches('br, p, div, span') && !(node as Element).querySelector('img, table, hr')));

/** Takes the empty room out of a quoted mail; its words and their structure stay. */
export function tidyQuoted(markup: string): string {
  const body = parsed(markup);
  for (const end of body.querySelectorAll('*')) if (end.localName === 'o:p') end.replaceWith(...end.childNodes);
  for (const signature of body.querySelectorAll('[data-zv-sig]')) if (isBlank(signature)) signature.remove();
  for (const parent of [body, ...body.querySelectorAll('div, td, blockquote')]) {
    const blocks = [...parent.children].filter((child) => child.matches('p, div'));
    for (const block of blocks) {
      const before = block.previousElementSibling;
      if (isBlank(block) && before?.matches('p, div') && isBlank(before)) block.remove();
    }
  }
  // Mail programs put a whole mail into a block of its own, with the empty lines inside.
  for (const end of ['firstChild', 'lastChild'] as const) {
    for (let parent: Node | null = body; parent; parent = parent[end]) {
      while (parent[end] && isBlank(parent[end])) parent[end].remove();
    }
  }
  return body.innerHTML;
}

/** Whether HTML would fetch something from the web. */
export function namesRemote(markup: string): boolean {
  return /(?:\b(?:src|background)=["']?|url\((?:["']|&quot;)?)\s*(?:https?:)?\/\//i.test(markup);
}

/** A box that keeps white space holds some line breaks as characters, which mail programs would fold away. */
export function _zvNlToBr(markup: string): string {
  if (!markup.includes('\n')) return markup;
  const body = parsed(markup);
  for (const element of [body, ...body.querySelectorAll('*')]) {
    if (element.closest('pre, textarea, script, style') || element.matches('table, tbody, thead, tr, ul, ol')) continue;
    for (const node of Array.from(element.childNodes)) {
      if (node.nodeType !== Node.TEXT_NODE) continue;
      const lines = (node as Text).data.split('\n');
      node.replaceWith(...lines.flatMap((line, at) => (at ? [body.ownerDocument.createElement('br'), line] : [line])));
    }
  }
  return body.innerHTML;
}
