/**
 * The quick reply under a conversation. Each is made once and kept, so what was typed outlives a redraw, another
 * conversation, and a new mail in its own, which gives the thread another hash.
 */
import { ask } from '#core/page/ask.ts';
import { takeDropped } from '#core/page/dropped-files.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, button, iconButton } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { sendReady } from '#mail/mailbox/shared/sending.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { lettersOf } from '../../shared/turns/names.ts';
import { answeringSubject } from '../../shared/turns/threads.ts';
import { _inboxLiveHash, messagesOf, openAccount } from '../conversation/context.ts';
import { photoOf } from '../conversation/identity.ts';
import { _zvNlToBr, wordsOf } from '../conversation/mail-html.ts';
import { _zvEnrichPeople, onPeopleKnown } from '../conversation/people.ts';
import { leaveReplies, takeLeftReply } from './left.ts';
import { _zvCoLogoPrefetch } from './logos.ts';
import { firstNames, _msgRecipients, _msgvPerson, newestOf, type Recipient, typedNames } from './recipients.ts';

interface Reply {
  /** The messages that its thread had when it was last shown. */
  ids: string[];
  to: Recipient[];
  /** The user changed who it goes to. */
  isAddressed: boolean;
  /** The window closed while it was being sent. */
  wasLeaving?: boolean;
  form?: HTMLElement;
}

const replies = new Map<string, Reply>();
/** The conversation whose quick reply is on screen. */
export let _msgvHash = '';
let isComposerOpen = false;

function replyOf(hash: string): Reply {
  if (!replies.has(hash)) replies.set(hash, { ids: [], to: startingList(hash), isAddressed: false });
  return replies.get(hash)!;
}

const startingList = (hash: string): Recipient[] => _msgRecipients(hash).map((address) => _msgvPerson(address, hash));

/** A part of a quick reply, also while another conversation is on screen. */
export function partOf<Part extends HTMLElement = HTMLElement>(hash: string, prefix: string): Part | null {
  return replies.get(hash)?.form?.querySelector<Part>(`#${CSS.escape(prefix + hash)}`) ?? null;
}

/** The live list of a quick reply's recipients. */
export function _msgvToList(hash: string): Recipient[] {
  return replyOf(hash).to;
}

export function _msgvSubject(hash: string): string {
  return answeringSubject(newestOf(hash)?.subject);
}

export function _msgvLineLead(): string {
  const leads = { threaded: 'Replies with the conversation', messages: 'Replies as a bubble', raw: 'Replies plainly' };
  return leads[on._zvReplyStyle()];
}

type Tone = 'muted' | 'red' | 'green' | 'amber';
/** What became of the last reply. The conversation is drawn anew when its mail comes in, often within the same moment. */
let outcome: { hash: string; words: string; tone: Tone; at: number } | undefined;
const readForMs = 5000;

export function say(hash: string, words: string, tone: Tone = 'muted'): void {
  if (tone !== 'muted')
    outcome = words.endsWith('…') ? undefined : { hash, words, tone, at: outcome?.words === words ? outcome.at : Date.now() };
  const line = partOf(hash, 'msgvst_');
  if (!line) return;
  Object.assign(line, { textContent: words, title: words });
  line.style.color = `var(--${tone})`;
}

export function _msgvStatus(hash: string): void {
  // The reply itself gives its thread another hash.
  if (outcome && _inboxLiveHash(outcome.hash) === hash && Date.now() - outcome.at < readForMs)
    return say(hash, outcome.words, outcome.tone);
  const addresses = _msgvToList(hash).map(({ email }) => email);
  say(
    hash,
    `↳ ${_msgvLineLead()} · ${_msgvSubject(hash)} · ${addresses.length ? `to ${addresses.join(', ')}` : 'no recipient — add one with +'}`,
  );
}

function pillOf(hash: string, { email, name, title, company, known }: Recipient): Html {
  const tip = [email, title, company, !known && 'becomes a contact when you send'].filter(Boolean).join(' · ');
  return html`<span class="reply-pill" title="${tip}">${avatar({ name, size: 20, picture: photoOf(email) })}${name}${iconButton({ label: `Remove ${name}`, icon: 'close', small: true, press: call('_msgvRemove', hash, email) })}</span>`;
}

function paintPills(hash: string): void {
  const [pills, box, people] = [partOf(hash, 'msgvto_'), partOf(hash, 'msgv_'), _msgvToList(hash)];
  if (pills) rewrite(pills, html`${people.map((person) => pillOf(hash, person))}`);
  if (box) box.dataset['hint'] = `Reply to ${firstNames(people.map(({ name }) => name))}…`;
}

onPeopleKnown(() => {
  const people = replies.get(_msgvHash)?.to;
  if (!people) return;
  people.splice(0, Infinity, ...people.map(({ email }) => _msgvPerson(email, _msgvHash)));
  paintPills(_msgvHash);
});

export function _msgvRepaint(hash: string): void {
  paintPills(hash);
  _msgvStatus(hash);
}

/** Adds a recipient; false when the text holds no address. */
export function _msgvAdd(hash: string, text: string): boolean {
  const [{ email = '', name = '' } = {}] = _emailHeaderAddrs(text);
  const reply = replyOf(hash);
  if (!email) return false;
  if (name) typedNames.set(email, name);
  if (reply.to.some((person) => person.email === email)) return true;
  reply.to.push(_msgvPerson(email, hash));
  reply.isAddressed = true;
  void _zvEnrichPeople([email]);
  _msgvRepaint(hash);
  return true;
}

export function _msgvRemove(hash: string, email: string): void {
  const reply = replyOf(hash);
  const at = reply.to.findIndex((person) => person.email === email);
  if (at >= 0) reply.to.splice(at, 1);
  reply.isAddressed = true;
  _msgvRepaint(hash);
  partOf(hash, 'msgvadd_')?.focus();
}

/** The people of a typed line, each with the name that stands before the address. */
const piecesOf = (line: string): string[] => _emailHeaderAddrs(line).map(({ email, name }) => `"${name}" <${email}>`);

/** Takes the addresses that a comma has finished; what is still being typed stays. */
export function _msgvAddTake(hash: string, field: HTMLInputElement): void {
  const end = field.value.lastIndexOf(',');
  const finished = piecesOf(field.value.slice(0, Math.max(0, end)));
  for (const person of finished) _msgvAdd(hash, person);
  if (finished.length) field.value = field.value.slice(end + 1).trim();
}

/** Takes all that stands in the field; false when that is no address. */
export function _msgvAddRest(hash: string): boolean {
  const field = partOf<HTMLInputElement>(hash, 'msgvadd_');
  if (!field?.value.trim()) return true;
  const people = piecesOf(field.value);
  for (const person of people) _msgvAdd(hash, person);
  if (people.length) field.value = '';
  else say(hash, `“${field.value.trim()}” is not an email address.`, 'red');
  return people.length > 0;
}

/** What stands in the box. A picture or a table alone counts as content. */
export function _msgvBody(hash: string): { text: string; html: string } {
  const box = partOf(hash, 'msgv_');
  if (!box) return { text: '', html: '' };
  const markup = _zvNlToBr(box.innerHTML.trim());
  const text = wordsOf(markup);
  return text || box.querySelector('img, table') ? { text, html: markup } : { text: '', html: '' };
}

export function _msgvClear(hash: string): void {
  partOf(hash, 'msgv_')?.replaceChildren();
  replyOf(hash).isAddressed = false;
  takeLeftReply(replyOf(hash).ids);
  on._msgvAttList(hash).splice(0);
  on._msgvAttRender(hash);
}

export function _msgvKey(press: KeyboardEvent, hash: string): void {
  if (press.key !== 'Enter') return;
  if (press.ctrlKey || press.metaKey) {
    press.preventDefault();
    void on._msgvSend(hash);
  } else if (press.target instanceof HTMLInputElement) _msgvAddRest(hash);
}

/** Opens the composer's insert menu at the pointer, aimed at the box. */
export function _msgvCtx(press: MouseEvent, hash: string): void {
  press.preventDefault();
  on._evtInsertMenuAt(press, `msgv_${hash}`);
}

/** Hands the recipients to the full composer, in a window of its own where it can; what was typed stays here. */
export function _msgvOpenComposer(hash: string): void {
  const to = _msgvToList(hash)
    .map(({ email }) => email)
    .join(', ');
  if (!on._zvComposeFrame && on._zvComposeReplyPopOut(hash, 'reply', to)) return;
  on._mailCompose({ hash, mode: 'reply', companyId: openAccount(), ...(to && { to }) });
}

/** The quick replies step aside while the composer is open. */
export function _msgvBoxes(show: boolean): void {
  isComposerOpen = !show;
  for (const form of document.querySelectorAll<HTMLElement>('.zvMsgvBox')) form.hidden = !show;
}

function formOf(hash: string): HTMLElement {
  const add = {
    id: `msgvadd_${hash}`,
    placeholder: '+ Add',
    'aria-label': 'Add a recipient',
    autocomplete: 'off',
    oninput: call('_msgvAddTake', hash, element),
    onchange: call('_msgvAddRest', hash),
  };
  const box = {
    id: `msgv_${hash}`,
    class: 'text zvMsgvEd',
    dir: 'auto',
    contenteditable: 'true',
    role: 'textbox',
    'aria-multiline': 'true',
    'aria-label': 'Your reply',
    oncontextmenu: call('_msgvCtx', event, hash),
  };
  const tools = [
    iconButton({ label: 'Attach files', icon: 'paperclip', press: call('_msgvAttPick', hash) }),
    iconButton({ label: 'Insert…', icon: 'plus', press: call('_msgvCtx', event, hash) }),
    iconButton({ label: 'AI draft', icon: 'sparkle', press: call('_msgvAiDraft', hash), more: { id: `msgvai_${hash}` } }),
    iconButton({ label: 'Open in composer', icon: 'external', press: call('_msgvOpenComposer', hash) }),
    iconButton({ label: 'Save as .eml', icon: 'download', press: call('_msgvEml', hash), more: { 'data-unsendable': '' } }),
  ];
  const holder = document.createElement('template');
  holder.innerHTML = html`<section class="reply zvMsgvBox" aria-label="Quick reply" onkeydown="${call('_msgvKey', event, hash)}">
    <div class="to"><span class="muted">To</span><span class="reply-pills" id="msgvto_${hash}"></span><input${attributes(add)} /></div>
    <div${attributes(box)}></div>
    <div class="reply-files" id="msgvatts_${hash}"></div>
    <div class="bar">
      ${tools}<span class="reply-status" id="msgvst_${hash}" role="status"></span>
      ${button({ label: 'Send', kind: 'primary', press: call('_msgvSend', hash), more: { id: `msgvsend_${hash}` } })}
    </div>
  </section>`.text;
  const form = document.adoptNode(holder.content.firstElementChild as HTMLElement);
  takeDropped(form, (files) => on._msgvAttachAll(hash, files));
  return form;
}

const checkedForMs = 300_000;
let checkedAt = 0;

/** A reply is saved as a file only where the app can't send it. */
async function checkSending(): Promise<void> {
  if (checkedAt && Date.now() - checkedAt < checkedForMs) return;
  checkedAt = Date.now();
  const answer = await ask(sendReady, {});
  if ('ready' in answer) document.documentElement.classList.toggle('zvMailOn', answer.ready);
}

/** Takes over what was begun for the same conversation under an earlier hash. */
function carryOver(hash: string, ids: string[]): void {
  const [old, earlier] = [...replies].find(([other, reply]) => other !== hash && reply.ids.some((id) => ids.includes(id))) ?? [];
  // One that is on its way out is not offered for sending again.
  if (!old || !earlier || earlier.form?.inert) return;
  const isBegun = _msgvBody(old).html !== '';
  const [from, to] = [partOf(old, 'msgv_'), partOf(hash, 'msgv_')];
  to?.append(...(from?.childNodes ?? []));
  const [address, added] = [partOf<HTMLInputElement>(old, 'msgvadd_')?.value, partOf<HTMLInputElement>(hash, 'msgvadd_')];
  if (address && added) added.value = address;
  on._msgvAttList(hash).push(...on._msgvAttList(old).splice(0));
  // Words that were written for some people don't go to others unasked.
  if (isBegun || earlier.isAddressed) Object.assign(replyOf(hash), { to: earlier.to, isAddressed: true, wasLeaving: earlier.wasLeaving });
  replies.delete(old);
}

/** Gives back what was begun for this conversation in a window that closed. */
function bringBack(hash: string, ids: string[]): void {
  const [left, box] = [takeLeftReply(ids), partOf(hash, 'msgv_')];
  if (!left || !box) return;
  box.innerHTML = left.html;
  const to = left.to.map((address) => _msgvPerson(address, hash));
  Object.assign(replyOf(hash), { to, isAddressed: true, wasLeaving: left.isLeaving });
}

/** What had left after all is in the conversation now, and must not go twice. */
function dropSent(hash: string): void {
  const [reply, words] = [replyOf(hash), lettersOf(_msgvBody(hash).text)];
  const hasLeft = ({ dir, bodyText, body }: InboxMessage): boolean => dir === 'out' && lettersOf(bodyText || body || '').startsWith(words);
  if (!reply.wasLeaving || !words || !messagesOf(hash).some(hasLeft)) return;
  reply.wasLeaving = false;
  _msgvClear(hash);
}

addEventListener('pagehide', () => {
  const begun = [...replies].map(([hash, { ids, to, form }]) => {
    return { ids, html: _msgvBody(hash).html, to: to.map(({ email }) => email), isLeaving: form?.inert };
  });
  leaveReplies(begun.filter(({ html: markup }) => markup));
});

/** Puts a conversation's quick reply at the foot of the pane; an empty hash takes it away. */
export function mountReply(pane: HTMLElement, hash: string): void {
  void checkSending();
  const shown = pane.querySelector('.zvMsgvBox');
  const wasWriting =
    shown?.contains(document.activeElement) && replies.get(_msgvHash)?.ids.some((id) => messagesOf(hash).some((one) => one.id === id));
  const wasAddressing = document.activeElement === partOf(_msgvHash, 'msgvadd_');
  // To ask where the caret is has the whole window laid out.
  const { anchorNode: caretIn = null, anchorOffset: caretAt = 0 } = (wasWriting && getSelection()) || {};
  _msgvHash = hash;
  if (!hash) return shown?.remove();
  const reply = replyOf(hash);
  const form = (reply.form ??= formOf(hash));
  reply.ids = messagesOf(hash).map(({ id }) => id);
  carryOver(hash, reply.ids);
  if (!_msgvBody(hash).html) bringBack(hash, reply.ids);
  dropSent(hash);
  const addresses = reply.isAddressed || _msgvBody(hash).html ? reply.to.map(({ email }) => email) : _msgRecipients(hash);
  const isSame = shown === form && String(addresses) === String(reply.to.map(({ email }) => email));
  reply.to.splice(0, Infinity, ...addresses.map((address) => _msgvPerson(address, hash)));
  form.hidden = isComposerOpen;
  paintPills(hash);
  // Else the status may be telling how a send went.
  if (!isSame) _msgvStatus(hash);
  if (shown === form) return;
  shown?.remove();
  pane.append(form);
  on._msgvAttRender(hash);
  void _zvCoLogoPrefetch(messagesOf(hash));
  const box = partOf(hash, 'msgv_');
  if (!wasWriting || !box) return;
  if (wasAddressing) return partOf(hash, 'msgvadd_')?.focus();
  // The words moved here with their nodes, so the caret finds its place among them.
  const isAmongWords = caretIn !== box && box.contains(caretIn);
  getSelection()?.setPosition(isAmongWords ? caretIn : box, isAmongWords ? caretAt : box.childNodes.length);
}
