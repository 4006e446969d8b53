/** Opens a conversation or a message in the reading pane: at once from what the lists hold, then whole. */
import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import { button, empty, tryAgain, waitingRows } from '#core/page/kit.ts';
import { type Refused, request } from '#core/shared/route.ts';
import { isAccountKey } from '../../shared/bucket.ts';
import type { Attachment, InboxMessage } from '../../shared/message.ts';
import { matchCompany, readAttachment, readConversation, readMessage } from '../../shared/routes.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { _msgvPinToEnd, isPinnedToEnd } from '../conversation/bubbles.ts';
import {
  _inboxLiveHash,
  _inboxMsgThreadHash,
  _inboxThreadData,
  adoptConversation,
  heldMessage,
  messagesOf,
  registerThreadOf,
  threadIds,
} from '../conversation/context.ts';
import { _mailCounterparty, _zvOrgOfDomain, accountOfDomain } from '../conversation/identity.ts';
import { readerView } from '../conversation/looks.ts';
import { _inboxPeopleFromMsgs, _zvEnrichPeople } from '../conversation/people.ts';
import { afterFrame } from '../conversation/places.ts';
import { _inboxLoadThreadSummary, showStoredSummary } from '../conversation/summary.ts';
import { paintWaiting } from '../conversation/waiting.ts';
import { mountReply } from '../reply/box.ts';
import { inbox } from '../state.ts';
import { revealOriginal } from './frame.ts';
import { _inboxRenderMsgFull, messageHeadHtml, threadHtml, turnsOf } from './views.ts';

declare global {
  interface DocumentEventMap {
    /** The pane was drawn for a conversation, or for the message `id`. */
    'inbox-opened': CustomEvent<{ id: string; hash: string }>;
  }
}

/** The message that was opened by itself; empty while the pane shows a whole conversation. */
export let _inboxCurMsgId = '';
export let _inboxCurMsgFrom = '';

/** Counts the openings: an answer that comes after the user moved on is dropped. */
let openings = 0;
/** The one that the pane shows. A later one is still on its way. */
let drawnOpening = 0;
/** What was marked read last. Drawing it again leaves a "Mark unread" alone. */
let lastRead = '';

function readingPane(): HTMLElement | null {
  return document.getElementById('inboxMsgPane') ?? document.getElementById('inbReadPane');
}

/** A model's summary of the conversation comes above it within this time, and takes of its height. */
const summarizedMs = 30_000;

/** Replaces all but the quick reply, which may be being written in. A reader who scrolled back stays where they are. */
function paint(pane: HTMLElement, shows: string, content: Html): void {
  const before = pane.dataset['shows'] === shows ? pane.querySelector('.reader-body') : null;
  const { scrollTop = 0, scrollHeight = 0, clientHeight = 0 } = before ?? {};
  const wasAtEnd = !before || isPinnedToEnd(before) || scrollHeight - clientHeight - scrollTop < 8;
  for (const part of pane.querySelectorAll(':scope > :not(.zvMsgvBox)')) part.remove();
  pane.insertAdjacentHTML('afterbegin', content.text);
  pane.dataset['shows'] = shows;
  const body = pane.querySelector('.reader-body');
  const original = body?.querySelector('.original:has(> [aria-expanded="true"])');
  if (original) revealOriginal(original);
  else if (wasAtEnd && readerView() === 'messages' && body?.querySelector('.convo')) {
    _msgvPinToEnd(body, summarizedMs);
    // In a low window the pane scrolls as one, and its end is the reply.
    if (matchMedia('(max-height: 500px)').matches)
      afterFrame(() => body.querySelector('.convo > :last-child')?.scrollIntoView({ block: 'nearest' }));
  }
  // The window would lay out the mail for it, and again for its frame.
  else if (scrollTop) body?.scrollTo(0, scrollTop);
}

/** Draws the pane and all that follows it: the reply, the action bar and, once the mail shows, the rail. `id` is empty for a whole conversation. */
function show(pane: HTMLElement, hash: string, message: InboxMessage, id: string, content: Html): void {
  Object.assign(inbox, { _inboxOpenMsgObj: message, _inboxOpenMsgId: message.id, _inboxCurThreadHash: hash });
  [_inboxCurMsgId, _inboxCurMsgFrom, drawnOpening] = [id, message.from, openings];
  mountReply(pane, readerView() === 'messages' && !message.mailClass ? hash : '');
  paint(pane, `${id || hash} ${readerView()}`, content);
  if (!on._inboxBarMount(hash, id)) drawInto('inbThreadBarFallback', on._inboxActionBarHtml(hash, id));
  void _inboxThreadCompany(hash, messagesOf(hash).map(_mailCounterparty), message.subject);
  afterFrame(() => inbox._inboxOpenMsgObj === message && on._inboxRefreshRail(message));
  document.dispatchEvent(new CustomEvent('inbox-opened', { detail: { id, hash } }));
}

function markRead(hash: string, opened: string): void {
  const unread = messagesOf(hash).filter((message) => message.unread || message.inboxUnread);
  if (opened !== lastRead && unread.length) on._inboxMarkMsgsQuietly(unread.map(({ id }) => id));
  lastRead = opened;
}

/** What a drawing depends on, beyond the looks. */
function stateOf(hash: string): string {
  const people = Object.keys(_inboxPeopleFromMsgs(messagesOf(hash))).map((address) => inbox._zvPeopleInfo[address]);
  const messages = messagesOf(hash).map(({ id, segments, bodyHtml }) => [id, segments?.length, bodyHtml?.length]);
  return JSON.stringify([hash, messages, people.map((person) => [person?.name, person?.photo])]);
}

function learnPeople(msgs: readonly InboxMessage[]): Promise<void> | undefined {
  return _zvEnrichPeople(Object.keys(_inboxPeopleFromMsgs(msgs)));
}

async function loadConversation(id: string): Promise<{ ok: true; messages: InboxMessage[] } | Refused> {
  const answer = await ask(readConversation, { id });
  if (answer.ok) Object.assign(inbox._inboxLastSent, answer.lastSent);
  return answer;
}

const soonMs = 150;

/** Whether something comes so soon that nothing need be drawn without it. */
export function comesSoon(awaited: Promise<unknown>): Promise<boolean> {
  return Promise.race([awaited.then(() => true), new Promise<boolean>((late) => setTimeout(late, soonMs, false))]);
}

/** Waits until the people of a conversation are known, but not for long: then it is drawn again with them, where that shows. */
async function awaitPeople(people: Promise<unknown>, hash: string, isCurrent: () => boolean): Promise<void> {
  if (await comesSoon(people)) return;
  const before = stateOf(hash);
  void people.then(() => (isCurrent() && stateOf(hash) !== before ? on._inboxBubbleRepaint() : undefined));
}

function showThread(pane: HTMLElement, hash: string): void {
  const context = _inboxThreadData[hash]!;
  show(pane, hash, context.msgs.at(-1)!, '', threadHtml(hash, context.title));
}

export async function _inboxOpenThread(given: string): Promise<void> {
  const [pane, first] = [readingPane(), _inboxLiveHash(given)];
  const id = messagesOf(first).length ? threadIds(_inboxThreadData[first]!).at(-1) : undefined;
  if (!pane || !id) return;
  const opening = ++openings;
  const isCurrent = (): boolean => opening === openings && pane.isConnected;
  const [loading, people] = [loadConversation(id), learnPeople(messagesOf(first))];
  showThread(pane, first);
  const drawn = stateOf(first);
  const answer = await loading;
  if (!isCurrent()) return;
  if (answer.ok) adoptConversation(answer.messages);
  const hash = registerThreadOf(id, true) ?? first;
  await awaitPeople(Promise.all([people, learnPeople(messagesOf(hash))]), hash, isCurrent);
  if (!isCurrent()) return;
  if (stateOf(hash) !== drawn) showThread(pane, hash);
  if (!answer.ok)
    pane.querySelector('.zvR-head')?.insertAdjacentHTML('afterend', failure(answer.error, call('_inboxOpenThread', hash)).text);
  markRead(hash, hash);
  paintWaiting(hash);
  void on._qaBadgeCheck(hash);
  // One mail is soon read: what was written of it shows, and nothing is written unasked.
  await (turnsOf(messagesOf(hash)).length > 1 ? _inboxLoadThreadSummary(hash) : showStoredSummary(hash));
}

/** The pane is being emptied: what is still on its way is dropped, and the quick reply is put aside. */
export function leaveReader(): void {
  openings++;
  [_inboxCurMsgId, _inboxCurMsgFrom, lastRead] = ['', '', ''];
  const pane = readingPane();
  if (pane) mountReply(pane, '');
}

function failure(error: string, again: Call): Html {
  return empty({ text: error, alert: true, action: tryAgain(again) });
}

/** Opens a message in the reading pane, or draws it again. Does nothing while there is no pane. */
export async function _inboxOpenMsg(id: string): Promise<void> {
  const pane = readingPane();
  if (!pane) return;
  const opening = ++openings;
  const isOriginalOpen = inbox._inboxKeepOrigOpen;
  const draw = (message: InboxMessage): string => {
    const hash = _inboxMsgThreadHash(message);
    const waiting = (): Html => html`${messageHeadHtml(message)}<div class="reader-body">${waitingRows({ rows: 3, marks: false })}</div>`;
    inbox._inboxKeepOrigOpen = isOriginalOpen;
    show(pane, hash, message, id, message.bodyHtml === undefined ? waiting() : _inboxRenderMsgFull(message));
    inbox._inboxKeepOrigOpen = false;
    return stateOf(hash);
  };
  const isCurrent = (): boolean => opening === openings && pane.isConnected;
  const held = heldMessage(id);
  const isHeld = held?.bodyHtml !== undefined;
  const loading = Promise.all([isHeld ? { ok: true as const, message: held } : ask(readMessage, { id }), loadConversation(id)]);
  const people = held && learnPeople(messagesOf(_inboxMsgThreadHash(held)));
  const drawn = held && (isHeld || !(await comesSoon(loading))) && isCurrent() ? draw(held) : undefined;
  const [one, conversation] = await loading;
  if (!isCurrent()) return;
  if (!one.ok) {
    mountReply(pane, '');
    return paint(pane, '', failure(one.error, call('_inboxOpenMsg', id)));
  }
  const others = conversation.ok ? conversation.messages.filter((message) => message.id !== id) : [];
  adoptConversation([...others, Object.assign(one.message, { bodyHtml: one.message.bodyHtml ?? '' })]);
  const hash = registerThreadOf(id, false)!;
  await awaitPeople(Promise.all([people, learnPeople(messagesOf(hash))]), hash, isCurrent);
  if (!isCurrent()) return;
  if (stateOf(hash) !== drawn) draw(heldMessage(id)!);
  else _inboxMsgThreadHash(heldMessage(id)!);
  markRead(hash, id);
  paintWaiting(hash);
  void on._qaBadgeCheck(hash);
  await showStoredSummary(hash);
}

/** Opens a message as it was sent. */
export function _inboxOpenOriginal(id: string): Promise<void> {
  inbox._inboxKeepOrigOpen = true;
  return on._inboxOpenMsg(id);
}

/** Draws the open message again, after its sender was trusted or it was linked. Its original stays open. */
export function _inboxRerenderOpenMsg(): Promise<void> | undefined {
  return inbox._inboxOpenMsgObj ? _inboxOpenOriginal(inbox._inboxOpenMsgObj.id) : undefined;
}

/** Draws again whatever the pane shows, with the looks in force and what the server holds now. What is on its way needs no more. */
export async function _inboxBubbleRepaint(): Promise<void> {
  if (drawnOpening !== openings) return;
  await (_inboxCurMsgId ? on._inboxOpenMsg(_inboxCurMsgId) : on._inboxOpenThread(inbox._inboxCurThreadHash));
}

/** Draws the open conversation again where it has gained mail: an answer stands in no list of what was received. */
export async function followConversation(): Promise<void> {
  const open = inbox._inboxOpenMsgObj;
  const answer = open && readingPane()?.checkVisibility() ? await ask(readConversation, { id: open.id }) : undefined;
  if (!answer?.ok || inbox._inboxOpenMsgObj?.id !== open?.id) return;
  const held = new Set(messagesOf(_inboxLiveHash(inbox._inboxCurThreadHash)).map(({ id }) => id));
  if (answer.messages.some(({ id }) => !held.has(id))) await on._inboxBubbleRepaint();
}

/** Puts a link to the conversation's account into its head; without an account the place stays empty. */
export async function _inboxThreadCompany(hash: string, emails: readonly string[], subject = ''): Promise<void> {
  const from = emails.find(domainOf) ?? '';
  const link = (id: string, name: string): void => {
    const more = { title: 'Open the company record' };
    drawInto(
      `thco_${hash}`,
      button({ label: `↗ ${name || 'View company'}`, small: true, kind: 'quiet', press: call('openCompanyById', id), more }),
    );
  };
  const ofDomain = accountOfDomain(domainOf(from));
  // By hand, or for a partner who writes about a customer, mail is filed elsewhere than its address says.
  const filed = messagesOf(hash).findLast(({ companyId }) => isAccountKey(companyId))?.companyId ?? ofDomain;
  if (filed) return link(filed, filed === ofDomain ? _zvOrgOfDomain(domainOf(from), 16) : on._zvFiledAcctName({ companyId: filed }));
  if (!document.getElementById(`thco_${hash}`) || !(from || subject)) return;
  const answer = await ask(matchCompany, { from, to: '', subject, direction: 'inbound' });
  if (answer.ok && answer.companyId) link(answer.companyId, answer.companyName);
}

export function _inboxAttFind(emailId: string, idx: number): Attachment | null {
  const contexts = Object.values(_inboxThreadData).flatMap(({ msgs }) => msgs);
  const held = [...inbox._inboxThreadMsgs, ...inbox._inboxFlatMsgs, inbox._inboxOpenMsgObj, ...contexts];
  const files = held.flatMap((message) => (message?.id === emailId && message.attachments) || []);
  return files.find((file) => file.idx === Number(idx)) ?? null;
}

/** Shows a mail's file in the viewer. The server finds the message itself, so a file that the page doesn't know opens too. */
export async function _inboxAttOpen(emailId: string, idx: number): Promise<void> {
  const file = _inboxAttFind(emailId, idx);
  if (file) await on._mailFileOpen(emailId, idx, file.name, file.mime);
  else window.open(request(readAttachment, { id: emailId, i: idx }).path, '_blank', 'noopener');
}
