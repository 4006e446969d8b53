/** The quoted conversation under a reply: one block in the editor that can't be edited, in one of three styles. */
import { cleanHtml, unblockPictures } from '#core/page/clean-html.ts';
import { say } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { html, trusted } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';
import { _inboxAddrsIn } from '#mail/inbox/shared/turns/names.ts';
import { type ReplyStyle, replyStyles } from '../../shared/compose.ts';
import { _mailCutSignoff, _mailStripMeetingBoiler, _zvQuoteNameOf, quoteMarkers } from '../../shared/quoting.ts';
import { _inboxTextToHtml } from '../../shared/text.ts';
import { _mailAsWritten, announceInput, byId, composerBody, inert, signatureIn } from '../editor/dom.ts';
import { composer, envelopeOf, statusLine, type ThreadContext, type Writing } from '../state.ts';
import { _zvQuoteFetchHtml, _zvQuoteRichMap, longestQuote, wholeHtml } from './quotable.ts';

const styleKey = 'zovira_reply_style';

/** The style that the user chose last. */
export function _zvReplyStyle(): ReplyStyle {
  return replyStyles.find((style) => style === kept(styleKey)) ?? 'threaded';
}

/** A mail that is being written keeps its own style, whatever another window chooses. */
export function _zvComposerLook(thread: ThreadContext | undefined): ReplyStyle {
  return composer.writing && composer.writing.thread === thread ? composer.writing.style : _zvReplyStyle();
}

const quoteBox = (): HTMLInputElement | null => byId('inbCmpQuote');

/** Chooses the style of this reply and of the next ones; the picker, the check box, the quote and the hint follow. */
export function _zvReplyStyleSet(given: string): void {
  const style = replyStyles.find((one) => one === given) ?? 'threaded';
  keep(styleKey, style);
  const { writing } = composer;
  const [box, picker] = [quoteBox(), byId<HTMLSelectElement>('inbCmpStyle')];
  if (!writing || !box || !picker) return;
  const wasUnsigned = writing.style === 'messages';
  writing.style = picker.value = style;
  if (box.checked !== (style !== 'raw')) {
    box.checked = style !== 'raw';
    _inboxQuoteToggle(writing.context.hash);
  }
  _zvComposeStyleHint(style);
  if (wasUnsigned && writing.answers) void on._mailAutoSignature();
  announceInput(writing.editor);
}

export function _inboxQuoteSync(hash: string, box: HTMLInputElement): void {
  _inboxQuoteToggle(hash);
  const style = _zvComposerLook(on._inboxThreadData[hash]);
  if (box.checked === (style === 'raw')) _zvReplyStyleSet(box.checked ? 'threaded' : 'raw');
  else _zvComposeStyleHint(style);
}

const hints: Record<ReplyStyle, [withConversation: string, alone: string]> = {
  messages: [
    'Messages: your note goes out as the top bubble, the conversation newest first under it; your details ride in the People footer.',
    'Messages: your note goes out on its own — there is no conversation to bubble under it yet.',
  ],
  raw: [
    'Raw: an ordinary reply — your message over the plain “On … wrote:” quote, no zovira threading.',
    'Raw: your message on its own, the way any mail client would send it.',
  ],
  threaded: [
    'Threaded: your note, your signature, then the conversation underneath as cards.',
    'Threaded: your note and your signature — there is no conversation to attach yet.',
  ],
};
export let _zvStyleHintTxt = '';

/** Says under Send what will go out, unless the line tells of something else. */
export function _zvComposeStyleHint(style: ReplyStyle = _zvComposerLook(composer.writing?.thread)): void {
  const said = byId(statusLine)?.textContent;
  if (said && said !== _zvStyleHintTxt) return;
  const { writing } = composer;
  const hint = hints[style][writing?.thread.msgs.length ? 0 : 1];
  // A new mail is signed only where its writer puts the signature in.
  _zvStyleHintTxt = writing && !signatureIn(writing.editor) ? hint.replace('your note and your signature —', 'your note —') : hint;
  say(statusLine, _zvStyleHintTxt);
}

export function _zvQuoteFindIsland(editor: Element): Element | undefined {
  const isUnmarkedQuote = (child: Element): boolean => quoteMarkers.test(child.textContent) && child.childElementCount > 0;
  return editor.querySelector('[data-zvquote]') ?? [...editor.children].find(isUnmarkedQuote);
}

/** The message that a reply or a forward is about. */
export function answeredIn(thread: ThreadContext): InboxMessage | undefined {
  return thread.msgs.find(({ id }) => id === thread.replyToId) ?? _zvQuoteLatestMsg(thread);
}

/** What a reply quotes. */
export function _mailQuoteMsgs(thread: ThreadContext): InboxMessage[] {
  const { msgs, anchorAt } = thread;
  const answered = answeredIn(thread);
  return (answered ? on._zvQuotableWith(answered, msgs) : msgs).filter(({ at }) => !anchorAt || at <= anchorAt);
}

export function _zvQuoteLatestMsg(thread: ThreadContext | undefined): InboxMessage | undefined {
  return thread?.msgs.toSorted((a, b) => a.at.localeCompare(b.at)).at(-1);
}

/** A stranger's HTML as it may stand in the editor: cleaned, and loading no picture from the web. */
const quoted = (content: string): string => cleanHtml(content, { pictures: 'blocked' }).text;

function markAsIsland(element: Element): Element {
  for (const [name, value] of Object.entries({ 'data-zvquote': '1', contenteditable: 'false', spellcheck: 'false' }))
    element.setAttribute(name, value);
  return element;
}

function placeIsland(editor: HTMLElement, content: string, breaks: number, old = _zvQuoteFindIsland(editor)): Element {
  const island = markAsIsland(document.createElement('div'));
  island.innerHTML = quoted(content);
  if (old) old.replaceWith(island);
  else editor.append(...Array.from({ length: breaks }, () => document.createElement('br')), island);
  return island;
}

/** A body that was handed over or saved, as it may stand in the editor. */
export function editorHtml(content: string): string {
  const body = inert(cleanHtml(content).text);
  const island = _zvQuoteFindIsland(body);
  if (island) markAsIsland(island).innerHTML = quoted(island.innerHTML);
  return body.innerHTML;
}

/** Draws the quote for the state of the check box. */
export function _inboxQuoteToggle(hash: string): void {
  const [editor, box, thread] = [byId(composerBody), quoteBox(), on._inboxThreadData[hash]];
  // A draft whose conversation can't be read any more keeps the quote that it has.
  if (!editor || !box || !thread?.msgs.length) return;
  if (!box.checked) return void _zvQuoteClassicApply(hash, _zvQuoteFindIsland(editor));
  placeIsland(editor, on._zvThreadQuoteHtml(_mailQuoteMsgs(thread)), 2);
  on._zvQuoteRefreshPeople(hash);
  // In a window of its own no reader has fetched them.
  void on._zvCoLogoPrefetch(thread.msgs).then(() => on._zvQuoteRefreshPeople(hash));
  void _zvQuoteRichUpgrade(hash);
}

/** A message's own words, as a reply quotes them. */
function ownWords({ segments, body = '' }: InboxMessage, who: string): string {
  return _mailCutSignoff(_mailStripMeetingBoiler((segments?.[0]?.text || body).trim()), who);
}

/** The ordinary quote of the answered message: its text at once, its HTML when that has come. A forward hands on all of it. */
export async function _zvQuoteClassicApply(hash: string, old: Element | undefined): Promise<void> {
  const [editor, thread] = [byId(composerBody), on._inboxThreadData[hash]];
  const message = thread && answeredIn(thread);
  if (!editor || !message) return old?.remove();
  const isForward = composer.writing?.answers?.mode === 'forward';
  const name = _zvQuoteNameOf(message.from || message.addr || message.contactEmail) || (message.dir === 'out' ? 'you' : 'them');
  const [address = ''] = isForward ? _inboxAddrsIn(message.from) : [];
  const who = address ? `${name} <${address}>` : name;
  const words = isForward ? message.bodyText || message.body || '' : ownWords(message, name);
  const look = 'margin:6px 0 0;padding-left:12px;border-left:2px solid #ccc';
  const head = html`<div>On ${on._qLocalStamp(message.at)}, ${who} wrote:</div>`;
  const quote = html`${head}<blockquote data-zvqbody="1" style="${look}">${trusted(_inboxTextToHtml(words))}</blockquote>`;
  const island = placeIsland(editor, quote.text, 1, old);
  const content = message.id ? await (isForward ? wholeHtml : _zvQuoteFetchHtml)(message.id) : '';
  const body = island.querySelector('[data-zvqbody]');
  if (body && content && content.length < longestQuote && island.isConnected) body.innerHTML = quoted(content);
}

/** Shows designed messages in their own HTML, in place of their text. */
export async function _zvQuoteRichUpgrade(hash: string): Promise<void> {
  const [editor, thread] = [byId(composerBody), on._inboxThreadData[hash]];
  const island = editor && _zvQuoteFindIsland(editor);
  if (!island || !thread?.msgs.length || quoteBox()?.checked === false) return;
  const rich = await _zvQuoteRichMap(thread, 8);
  if (!Object.keys(rich).length || quoteBox()?.checked === false || !island.isConnected) return;
  thread._richMap = rich;
  island.innerHTML = quoted(on._zvThreadQuoteHtml(_mailQuoteMsgs(thread), rich));
  on._zvQuoteRefreshPeople(hash);
}

/** A copy of the editor without the quote, and without the signature unless that is asked for. */
export function noteOf(editor: HTMLElement, { signed }: { signed?: boolean } = {}): HTMLElement {
  const note = inert(editor.innerHTML);
  for (const part of note.querySelectorAll(signed ? '[contenteditable=false]' : '[contenteditable=false], [data-zv-sig]')) part.remove();
  while (note.lastChild?.nodeName === 'BR') note.lastChild.remove();
  return note;
}

/** The body as it goes out, in the style that the line under Send names. Quoted pictures go as they came. */
export async function outgoingHtml(writing: Writing): Promise<string> {
  const { editor, thread, context, style } = writing;
  const asBubbles = style === 'messages' && thread.msgs.length > 0 && editor.querySelector('[data-zvquote]');
  const rich = asBubbles ? await _zvQuoteRichMap(thread, 8) : {};
  on._zvQuoteRefreshPeople(context.hash);
  const body = inert(_mailAsWritten(editor.innerHTML));
  if (asBubbles) {
    const { to, cc, fromAccount } = envelopeOf(writing);
    const note = { html: _mailAsWritten(noteOf(editor).innerHTML), fields: [to, cc], from: fromAccount };
    body.innerHTML = on._zvThreadQuoteHtml(_mailQuoteMsgs(thread), rich, note);
  }
  // The second of the line breaks above the quote is for the caret.
  const above = body.querySelector('[data-zvquote]')?.previousSibling;
  if (above instanceof HTMLBRElement && above.previousSibling instanceof HTMLBRElement) above.remove();
  for (const fixed of body.querySelectorAll('[contenteditable]'))
    for (const name of ['contenteditable', 'spellcheck']) fixed.removeAttribute(name);
  return cleanHtml(unblockPictures(body.innerHTML)).text;
}
