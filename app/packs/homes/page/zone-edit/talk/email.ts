/** The Email tab of a Rudi Zadu: writes to the people on it, and shows what was exchanged with them. */
import { ask } from '#core/page/ask.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, chip, empty, field, figure, row, textArea, tryAgain, waitingRows } from '#core/page/kit.ts';
import { asksBeforeLeaving } from '#core/page/leaving.ts';
import { phrase } from '#core/shared/phrase.ts';
import { _inboxTextToHtml } from '#mail/composer/shared/text.ts';
import { answeringSubject } from '#mail/inbox/shared/turns/threads.ts';
import { mailTexts, recordMail } from '#mail/mailbox/shared/record-mail.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';
import type { StartZone } from '../../../shared/start-routes.ts';
import { byId } from '../find.ts';
import { addDetail, namesOf, tell, type Person, zoneInHand } from './zone.ts';

/** Where it stands in a text, each reader's mail has their own link. */
const linkToken = '{{their_link}}';
const readAgainMs = 1200;

interface MailRow {
  id: string;
  /** The contacts on the zone who sent it or got it. */
  people: string[];
  dir: 'out' | 'in';
  who: string;
  subject: string;
  snippet: string;
  /** Absent until the mail was opened. */
  body?: string;
  at: string;
  messageId: string;
  references: string;
}
interface Writing {
  subject: string;
  body: string;
  /** By contact, whether they are ticked. */
  to: Map<string, boolean>;
  /** The mail that is answered, and who was ticked before. */
  reply?: (Pick<MailRow, 'subject' | 'messageId' | 'references'> & { before: Map<string, boolean> }) | undefined;
  mail?: MailRow[] | undefined;
  unread?: string | undefined;
  open: Set<string>;
  isSending: boolean;
  /** What the full composer took over, which keeps it by itself. */
  handedOn?: string;
}
const writings = new Map<string, Writing>();
asksBeforeLeaving(() => [...writings.values()].some(({ body, handedOn }) => body.trim() !== '' && body !== handedOn));

function writingOf({ id, people }: StartZone): Writing {
  const writing = writings.get(id) ?? { subject: '', body: '', to: new Map(), open: new Set(), isSending: false };
  writings.set(id, writing);
  // Who has an address is written to, until the user says otherwise.
  for (const one of people) if (one.email && !writing.to.has(one.id)) writing.to.set(one.id, true);
  return writing;
}

export function mailTime(at: string): string {
  const [time, now] = [new Date(at), new Date()];
  if (Number.isNaN(time.getTime())) return '';
  if (time.toDateString() === now.toDateString()) return time.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });
  const year = time.getFullYear() !== now.getFullYear() && { year: 'numeric' as const };
  return time.toLocaleDateString('en-US', { month: 'short', day: 'numeric', ...year });
}

function recipient(zone: StartZone, { id, name, email }: Person): Html {
  if (!email) return addDetail(zone.id, { id, name }, 'email');
  return chip({ label: name, on: writingOf(zone).to.get(id) === true, press: call('_ztTick', zone.id, id), more: { title: email } });
}

export function emailHtml(zone: StartZone): Html {
  const { id, people } = zone;
  const { subject, body, reply, isSending } = writingOf(zone);
  if (!people.length) return empty({ text: 'Nobody is on this Rudi Zadu yet. Add them on the Edit tab.' });
  const actions = html`${button({ label: 'Insert their link', icon: 'link', press: call('_ztLink', id), more: { title: 'Each person gets an email of their own, with their own link' } })}
    ${button({ label: 'Full composer', press: call('_ztFull', id) })}<span class="grow"></span>
    ${button({ label: isSending ? 'Sending…' : 'Send', icon: 'send', kind: 'primary', disabled: isSending, press: call('_ztSend', id, element) })}`;
  return html`${card({
    title: reply ? 'Reply' : 'Write to them',
    actions: reply && button({ label: 'New mail instead', small: true, press: call('_ztNewMail', id) }),
    body: html`<div class="zt-write"><div class="zt-to">${people.map((one) => recipient(zone, one))}</div>
      ${field({ label: 'Subject', value: subject, input: call('_ztTyped', id, 'subject', value), more: { id: 'ztSubj' } })}
      ${textArea({ label: 'Message', bare: true, rows: 8, value: body, input: call('_ztTyped', id, 'body', value), more: { id: 'ztBody' } })}
      <div class="zt-row">${actions}</div></div>`,
  })}${card({ title: 'Emails with them', body: html`<div id="ztMail">${mailRows(zone)}</div>` })}`;
}

function mailRows(zone: StartZone): Html {
  const { mail, unread, open } = writingOf(zone);
  if (unread !== undefined)
    return empty({ text: `Your mailbox could not be read: ${unread}`, action: tryAgain(call('_ztReadMail', zone.id)), alert: true });
  if (!mail) return waitingRows({ title: 'Reading your mailbox…', rows: 3, marks: false });
  if (!mail.length) return empty({ text: 'No emails with them yet. What you send from here shows up here.' });
  return html`${mail.map(({ id, dir, who, subject, snippet, body, at }, index) => {
    const isOpen = open.has(id);
    const whole =
      isOpen &&
      html`<div class="zt-mail"><p>${body || snippet}</p>${chip({ label: 'Reply', icon: 'reply', press: call('_ztReply', zone.id, index) })}</div>`;
    return html`${row({
      title: html`<span class="cut"><span class="muted">${dir === 'out' ? 'You to' : 'From'} ${who}</span> ${subject}</span>`,
      figure: figure(mailTime(at)),
      detail: isOpen ? '' : snippet,
      press: call('_ztOpen', zone.id, index),
      more: { 'aria-expanded': String(isOpen) },
    })}${whole}`;
  })}`;
}

function mailPaint(zone: StartZone): void {
  const place = byId('ztMail');
  if (place && zoneInHand()?.id === zone.id) place.innerHTML = mailRows(zone).text;
}

/** The mails with everybody on the zone, the newest first; one that went to several stands once. */
export async function readMail(zone: StartZone): Promise<void> {
  const writing = writingOf(zone);
  const answers = await Promise.all(zone.people.map(({ id }) => ask(recordMail, { id, type: 'contact' })));
  const failed = answers.flatMap((answer) => ('error' in answer ? String(answer.error) : []));
  if (failed[0] !== undefined) {
    // What was read before stays.
    if (!writing.mail) writing.unread = failed[0];
    return mailPaint(zone);
  }
  const before = new Map(writing.mail?.map((one) => [one.id, one]));
  const found = new Map<string, MailRow>();
  for (const [at, answer] of answers.entries()) {
    if (!('emails' in answer)) continue;
    for (const {
      id,
      direction,
      contactName,
      contactEmail = '',
      subject,
      snippet = '',
      sentAt,
      messageId = '',
      references = '',
    } of answer.emails) {
      const { body } = before.get(id) ?? {};
      const who = contactName || contactEmail;
      found.set(id, {
        id,
        people: [...(found.get(id)?.people ?? []), zone.people[at]?.id ?? ''],
        dir: direction === 'outbound' ? 'out' : 'in',
        who,
        subject,
        snippet,
        ...(body && { body }),
        at: sentAt,
        messageId,
        references,
      });
    }
  }
  Object.assign(writing, { mail: [...found.values()].toSorted((a, b) => b.at.localeCompare(a.at)).slice(0, 100), unread: undefined });
  mailPaint(zone);
}

/** Somebody has an address now, and is written to. */
export function takeAddress(zone: StartZone, contactId: string, email: string): void {
  const person = zone.people.find(({ id }) => id === contactId);
  if (person) person.email = email;
  writingOf(zone).to.set(contactId, true);
}

/** The zone on the stage, when it is the one that a press was meant for. */
function mine(zoneId: string): { zone: StartZone; writing: Writing } | undefined {
  const zone = zoneInHand();
  return zone?.id === zoneId ? { zone, writing: writingOf(zone) } : undefined;
}

export function _ztReadMail(zoneId: string): void {
  const { zone, writing } = mine(zoneId) ?? {};
  if (!zone || !writing) return;
  writing.unread = undefined;
  mailPaint(zone);
  void readMail(zone);
}

export function _ztTyped(zoneId: string, key: 'subject' | 'body', text: string): void {
  const { writing } = mine(zoneId) ?? {};
  if (writing) writing[key] = text;
}

export function _ztTick(zoneId: string, contactId: string): void {
  const { writing } = mine(zoneId) ?? {};
  if (!writing) return;
  writing.to.set(contactId, !writing.to.get(contactId));
  redraw();
}

export function _ztNewMail(zoneId: string): void {
  const { writing } = mine(zoneId) ?? {};
  if (!writing) return;
  endReply(writing);
  redraw();
}

function endReply(writing: Writing): void {
  if (writing.reply) writing.to = writing.reply.before;
  writing.reply = undefined;
}

function redraw(): void {
  on._zvsWizCtx().render();
}

/** Puts the mark for everybody's own link where the caret stands. */
export function _ztLink(zoneId: string): void {
  const [box, found] = [byId<HTMLTextAreaElement>('ztBody'), mine(zoneId)];
  if (!box || !found) return;
  const at = box.selectionStart;
  const gap = at > 0 && !/\s/.test(box.value[at - 1] ?? '') ? ' ' : '';
  box.setRangeText(`${gap}${linkToken} `, at, box.selectionEnd, 'end');
  box.focus();
  found.writing.body = box.value;
}

const linkOf = (zone: StartZone, person: Person | undefined): string => person?.link || zone.url;

/** What went out, and to whom, up to the first mail that failed. */
interface Went {
  people: Person[];
  failure: string;
  warning: string;
}
/** One mail to all of them, or with a link of their own to each. */
async function sendTo(zone: StartZone, people: readonly Person[], { subject, body, reply }: Writing): Promise<Went> {
  const isOwnEach = body.includes(linkToken);
  const went: Went = { people: [], failure: '', warning: '' };
  for (const to of isOwnEach ? people.map((one) => [one]) : [people]) {
    const text = isOwnEach ? body.replaceAll(linkToken, () => linkOf(zone, to[0])) : body;
    const answer = await ask(sendEmail, {
      purpose: 'personal',
      to: [...new Set(to.map(({ email }) => email))],
      subject,
      text,
      html: `${_inboxTextToHtml(text)}<br>{{signature}}`,
      contactId: to[0]?.id,
      source: 'zone',
      ...(reply && { inReplyTo: reply.messageId, references: reply.references }),
    });
    if (!answer.ok) {
      went.failure = answer.error || 'it did not go';
      break;
    }
    went.warning ||= answer.warning ?? '';
    went.people.push(...to);
  }
  return went;
}

export async function _ztSend(zoneId: string, pressed: HTMLButtonElement): Promise<void> {
  const { zone, writing } = mine(zoneId) ?? {};
  if (!zone || !writing || writing.isSending) return;
  const [subject, body] = [writing.subject.trim(), writing.body.trim()];
  const people = zone.people.filter(({ id, email }) => email && writing.to.get(id));
  if (!people.length) return tell('warning', 'Pick who it goes to', 'Tap a name above.');
  if (!subject) {
    tell('warning', 'A subject, please');
    return byId('ztSubj')?.focus();
  }
  if (!body) return byId('ztBody')?.focus();
  const isOwnEach = body.includes(linkToken);
  if (isOwnEach && people.some((one) => !linkOf(zone, one)))
    return tell('warning', 'Their page is not published yet', 'Publish it on the Edit tab, then their link can go in.');

  writing.isSending = true;
  Object.assign(pressed, { disabled: true, textContent: 'Sending…' });
  const { people: went, failure, warning } = await sendTo(zone, people, { ...writing, subject, body });
  writing.isSending = false;
  if (!went.length) tell('error', 'Not sent', failure);
  else if (failure) tell('warning', `Sent to ${namesOf(went)}`, `Not to everyone: ${failure}`);
  else tell(warning ? 'warning' : 'success', `Sent to ${namesOf(went)}`, warning || (isOwnEach ? 'Each with their own link.' : undefined));
  if (failure) {
    // Whoever has it already is not written to again.
    for (const { id } of went) writing.to.set(id, false);
  } else {
    // What was typed meanwhile is another mail.
    if (writing.subject.trim() === subject) writing.subject = '';
    if (writing.body.trim() === body) writing.body = '';
    endReply(writing);
    writing.mail = undefined;
    setTimeout(() => void readMail(zone), readAgainMs);
  }
  if (zoneInHand()?.id === zone.id) redraw();
}

/** Goes on in the full composer. One mail to several people never holds the link of one of them. */
export async function _ztFull(zoneId: string): Promise<void> {
  const { zone, writing } = mine(zoneId) ?? {};
  if (!zone || !writing) return;
  const { subject, body, to } = writing;
  const people = zone.people.filter(({ id, email }) => email && to.get(id));
  const link = people.length === 1 ? linkOf(zone, people[0]) : zone.url;
  await on._mailCompose({
    mode: 'new',
    hash: `__compose__${Date.now().toString(36)}`,
    to: people.map(({ email }) => email).join(', '),
    subject,
    title: subject,
    bodyHtml: body.trim() && _inboxTextToHtml(body.replaceAll(linkToken, () => link)),
    companyId: '',
    kind: 'oneoff',
    source: 'zone',
  });
  writing.handedOn = body;
}

export function _ztReply(zoneId: string, index: number): void {
  const { writing } = mine(zoneId) ?? {};
  const mail = writing?.mail?.[index];
  if (!writing || !mail) return;
  const { subject, messageId, references, people } = mail;
  endReply(writing);
  writing.reply = { subject, messageId, references: references + phrase(references && ' ', messageId), before: writing.to };
  // What one of a couple wrote alone is answered to them alone.
  writing.to = new Map([...writing.to.keys()].map((id) => [id, people.includes(id)]));
  writing.subject = answeringSubject(subject);
  redraw();
  on._zvsWizCtx().stage()?.scrollTo(0, 0);
  byId('ztBody')?.focus();
}

export async function _ztOpen(zoneId: string, index: number): Promise<void> {
  const { zone, writing } = mine(zoneId) ?? {};
  const mail = writing?.mail?.[index];
  if (!zone || !writing || !mail) return;
  if (!writing.open.delete(mail.id)) writing.open.add(mail.id);
  mailPaint(zone);
  if (mail.body !== undefined || !writing.open.has(mail.id)) return;
  const answer = await ask(mailTexts, { ids: mail.id });
  if ('texts' in answer) mail.body = answer.texts[mail.id] ?? '';
  mailPaint(zone);
}
