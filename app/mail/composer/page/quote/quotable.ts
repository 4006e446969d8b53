/** A message's own part as HTML, fit to be quoted. */
import { on } from '#core/page/handlers.ts';
import { ask } from '#core/page/ask.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';
import { readMessage } from '#mail/inbox/shared/routes.ts';
import { _ebQuoteHeader } from '#mail/mailbox/shared/reading/boundary.ts';
import { foreignHeaders } from '#mail/mailbox/shared/reading/languages.ts';
import { _ebStripSignature } from '#mail/mailbox/shared/reading/without-signature.ts';
import { _mailStripMeetingBoiler, _zvHtmlIsRich, holdsPhoto, _zvOwnLookHtml, _zvQuoteNameOf, quoteMarkers } from '../../shared/quoting.ts';
import { inert } from '../editor/dom.ts';
import { _zvHtmlToPlain } from '../editor/plain.ts';
import type { ThreadContext } from '../state.ts';

/** More never goes into the editor. */
export const longestQuote = 300_000;

/** A short mail may stand in one wrapper with its banner; only the banner goes then. */
function wrapsAll(element: Element): boolean {
  const blocks = [...element.querySelectorAll('div, p, table')].filter(({ textContent }) => textContent.trim());
  return !element.nextElementSibling && blocks.some((block) => !blocks[0]?.contains(block));
}

function dropBanners(parent: Element): void {
  for (const child of Array.from(parent.children)) {
    const words = child.textContent.trim();
    if (words.length < 220 && /^(external:|\[external\]|caution:)/i.test(words) && !wrapsAll(child)) child.remove();
    else dropBanners(child);
  }
}

/** Without the warnings that a mail gateway puts above mail from outside. */
export function _zvKillBanners(content: string): string {
  const body = inert(content);
  dropBanners(body);
  return body.innerHTML;
}

function cutFrom(body: HTMLElement, first: Node | undefined): void {
  if (!first) return;
  const rest = body.ownerDocument.createRange();
  rest.selectNodeContents(body);
  rest.setStartBefore(first);
  rest.deleteContents();
}

/** What stands before the quote in "On Monday, Ann wrote: …", and in its likes. */
function attributionOf(words: string): string {
  const heads = [...words.matchAll(/[:：](?=\s|$)/g)].map(({ index }) => words.slice(0, index + 1));
  return heads.find(_ebQuoteHeader) ?? '';
}

function beginsHistory(element: Element): boolean {
  if (element.matches('[data-zvquote], .gmail_quote, .yahoo_quoted, .protonmail_quote, #divRplyFwdMsg, #appendonsend')) return true;
  if (!element.matches('div, p, blockquote')) return false;
  const words = element.textContent.trim().slice(0, 600).replace(/\s+/g, ' ');
  const isQuoteHead = /\d:\d\d|\d{4}/.test(attributionOf(words).slice(0, 60)) && !element.querySelector('div, p');
  return (
    isQuoteHead ||
    words.search(quoteMarkers) === 0 ||
    // Under an answer to a mail without words there is no history, but its people. A sentence goes on after a space.
    /^People on this email(?! )/.test(words) ||
    /^(from:.*(sent|date):.*subject:|-{3,} ?original message)/i.test(words) ||
    foreignHeaders.test(words)
  );
}

/** Whether words stand between two quotes: they answer them, and mean nothing alone. */
function answersWithin(body: HTMLElement): boolean {
  return [...body.querySelectorAll('blockquote ~ blockquote')].some((later) => {
    let words = '';
    for (let node = later.previousSibling; node && node.nodeName !== 'BLOCKQUOTE'; node = node.previousSibling)
      words = (node.textContent ?? '') + words;
    return words.trim() !== '' && !attributionOf(words.trim().replace(/\s+/g, ' '));
  });
}

const unspaced = (text: string): string => text.replace(/\s+/g, '');

/** Cuts HTML where its text ends without the signature. What holds a photograph is more than one. */
function cutSignature(body: HTMLElement, senderName: string): void {
  const text = _zvHtmlToPlain(body.innerHTML);
  const [whole, said] = [unspaced(text), unspaced(_ebStripSignature(text, senderName))];
  if (!said || said === whole || !whole.startsWith(said)) return;
  const walker = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  let left = said.length;
  for (let node = walker.nextNode() as Text | null; node && left >= 0; node = walker.nextNode() as Text | null) {
    const words = node.parentElement?.closest('style, script') ? '' : unspaced(node.data);
    if (words && !left) {
      const before = body.innerHTML;
      cutFrom(body, node);
      if (holdsPhoto(before) && !holdsPhoto(body.innerHTML)) body.innerHTML = before;
      return;
    }
    left -= words.length;
  }
}

/** A message without the history that it quotes, its sender's signature and banners. A message that is all quote stays whole. */
export function _zvQuoteTrimHtml(content: string, senderName = ''): string {
  const whole = _zvKillBanners(content);
  const body = inert(whole);
  const isWoven = answersWithin(body);
  if (!isWoven) cutFrom(body, [...body.querySelectorAll('*')].find(beginsHistory));
  // A newsletter begins with words that only lists of mail show.
  const unseen = '[style*="display:none" i], [style*="display: none" i]';
  for (const left of body.querySelectorAll(`[data-zv-sig], [data-signature], ${unseen}`)) {
    // The dashes over a signature stand outside it.
    const above = left.previousElementSibling;
    const dashes = above?.localName === 'br' ? above.previousElementSibling : above;
    if (dashes?.textContent.trim() === '--') dashes.remove();
    left.remove();
  }
  // Other signatures are a small table at the end that names the sender.
  const table = [...body.querySelectorAll('table:not(table table)')].at(-1);
  const signed = table?.textContent.trim() ?? '';
  if (senderName && signed.includes(senderName) && signed.length < 400 && body.textContent.trim().endsWith(signed)) cutFrom(body, table);
  if (!isWoven) cutSignature(body, senderName);
  while (body.lastChild?.nodeName === 'BR') body.lastChild.remove();
  return body.textContent.trim() || body.querySelector('img') ? body.innerHTML.trim() : whole;
}

/** The user's note out of a mail that went out in the app's own look. */
export function _zvOwnNoteHtml(content: string): string {
  if (!_zvOwnLookHtml(content)) return '';
  const body = inert(content);
  const bubble = body.querySelector('table[width="82%"]');
  const unmarked = [...(bubble?.querySelectorAll<HTMLElement>('td > div') ?? [])].find(({ style }) => style.fontSize === '13px');
  return (body.querySelector('[data-zvnote]') ?? unmarked)?.innerHTML.trim() ?? '';
}

/** Whether words stand above the first quote: then they are the note, and every bubble is history. */
function writesAbove(content: string): boolean {
  const body = inert(content);
  const first = [...body.querySelectorAll('*')].find((one) => beginsHistory(one) || one.matches('table[width="82%"]'));
  cutFrom(body, first);
  return body.textContent.trim() !== '';
}

function withPictures({ bodyHtml = '', inlineImgs = [] }: InboxMessage): string {
  let content = bodyHtml;
  for (const { cid, mime, b64 } of inlineImgs)
    if (cid && b64) content = content.replaceAll(`cid:${cid}`, `data:${mime || 'image/png'};base64,${b64}`);
  return content;
}

export interface Quotable {
  html: string;
  /** It went out in the app's own look. */
  own: boolean;
  mine?: boolean;
}

export async function _zvQuoteFetchHtmlX(id: string): Promise<Quotable> {
  const answer = await ask(readMessage, { id });
  if (!answer.ok) return { html: '', own: false };
  const { message } = answer;
  const content = withPictures(message);
  const mine = message.dir === 'out';
  const own = _zvOwnLookHtml(content);
  if (own && !writesAbove(content)) return { html: _zvOwnNoteHtml(content), own, mine };
  // The other side's answer holds the app's look too, in its own quote.
  return { html: _zvQuoteTrimHtml(_mailStripMeetingBoiler(content), _zvQuoteNameOf(message.from)), own: own && mine, mine };
}

/** A message as it came, with the history under it; empty for one of plain text. */
export async function wholeHtml(id: string): Promise<string> {
  const answer = await ask(readMessage, { id });
  return answer.ok ? withPictures(answer.message) : '';
}

export async function _zvQuoteFetchHtml(id: string): Promise<string> {
  return (await _zvQuoteFetchHtmlX(id)).html;
}

/** The HTML of designed messages by their id; empty for a plain one, which is not asked for again either. */
export const _zvRichCache: { [id: string]: string } = {};

async function designedHtml({ id, segments, body = '' }: InboxMessage): Promise<string> {
  const { html, own } = await _zvQuoteFetchHtmlX(id);
  const isDesigned = own ? on._zvNoteIsRich(html) : _zvHtmlIsRich(html) || on.holdsRows(html, segments?.[0]?.text ?? body);
  return isDesigned && html.length <= longestQuote ? html : '';
}

/** The designed ones among a thread's newest messages, by their time. */
export async function _zvQuoteRichMap({ msgs }: ThreadContext, most = 8): Promise<Record<string, string>> {
  const stored = msgs.filter(({ id }) => id && !id.startsWith('local-'));
  const newest = stored.toSorted((a, b) => b.at.localeCompare(a.at)).slice(0, most);
  const entries = await Promise.all(
    newest.map(async (message) => [message.at, (_zvRichCache[message.id] ??= await designedHtml(message))] as const),
  );
  return Object.fromEntries(entries.filter(([, content]) => content));
}
