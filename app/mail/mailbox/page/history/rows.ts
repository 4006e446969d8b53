/** One mail as a row, and what is shared of mail. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, row } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { removeRoomItem, type RoomView, type SharedNode } from '#team/sharing/shared/room-view.ts';
import { emailDetail, type HistoryMail, noSubject } from '../../shared/record-mail.ts';
import { _ceEmailsCache, _ehEmailDir, sharedMail } from './state.ts';

const kinds: { [kind: string]: [label: string, colour: string] } = {
  sequence: ['Sequence', '#7b6dff'],
  followup: ['Follow-up', '#3b82f6'],
  oneoff: ['One-off', '#06b6d4'],
  auto_draft: ['Reply draft', '#f5a623'],
  inbound: ['Inbound', '#10b981'],
};

export function kindOf({ kind = '', source, sequenceName, stepNum, totalSteps }: HistoryMail): [label: string, colour?: string] {
  const [label, colour] = Object.hasOwn(kinds, kind.toLowerCase()) ? (kinds[kind.toLowerCase()] ?? []) : [];
  if (!label || !colour) return [source === 'outlook' ? 'Imported' : 'Email'];
  if (label !== 'Sequence') return [label, colour];
  return [(sequenceName || label) + (stepNum ? (totalSteps ? ` ${stepNum}/${totalSteps}` : ` · step ${stepNum}`) : ''), colour];
}

export const tag = (label: string, colour?: string): Html =>
  html`<span class="${colour ? 'mail-tag tinted' : 'mail-tag'}" style="${colour && `--tint:${colour}`}">${label}</span>`;

/** The other side of a mail, and their address where it adds anything. */
export function personOf(mail: HistoryMail): { person: string; address: string } {
  const header = _ehEmailDir(mail) === 'in' ? mail.from : mail.to;
  const person = mail.contactName || mail.contactEmail || header || 'Unknown';
  const address = mail.contactEmail || header || '';
  return { person, address: address.toLowerCase() === person.toLowerCase() ? '' : address };
}

export function shareButton(id: string): Html {
  const title = 'Share this email into the shared account view';
  return button({ label: 'Share', small: true, press: call('_shareEntityEmail', id), more: { title } });
}

export function mailRow(mail: HistoryMail, press: Call, more: Record<string, unknown> = {}): Html {
  const { person, address } = personOf(mail);
  const whom = `${_ehEmailDir(mail) === 'in' ? 'from' : 'to'} ${person}${mail.contactName && address ? ` · ${address}` : ''}`;
  return row({
    title: html`${on._emDot(mail)}<span class="cut">${mail.subject || noSubject}</span>`,
    figure: nearDay(mail.sentAt),
    detail: html`${tag(...kindOf(mail))}${mail.status && html`<span class="mail-status">${mail.status}</span>`}<span class="cut">${whom}</span>`,
    actions: shareButton(mail.id),
    press,
    more,
  });
}

export function column(label: string, count: number, rows: Html | Html[], none: string): Html {
  return html`<section class="mail-column"><h3>${label} (${count})</h3>${count ? rows : empty({ text: none })}</section>`;
}

/** Offers something of the open record to the views in which it is shared. */
export function shareFromRecord(entityType: string, record: object, label: string): void {
  const page = on._entityDetailState;
  const msg = 'Share needs an account open so it knows which shared account to push this email into.';
  if (page) void on._maybeShare({ accountId: page.id, rootType: page.type, kind: 'email_history', entityType, record, label });
  else showToast({ kind: 'info', title: 'No record open', msg });
}

/** The list holds no bodies, so the whole mail is read first. */
export async function _shareEntityEmail(id: string): Promise<void> {
  const listed = _ceEmailsCache[id];
  if (!listed) return;
  const whole = await ask(emailDetail, { id });
  if (!whole.ok) return void showToast({ kind: 'error', title: 'Could not share the email', msg: whole.error });
  const { body, bodyText, html: markup } = whole.email;
  shareFromRecord('email_send', { ...listed, body: body || bodyText, html: markup }, listed.subject || 'Email');
}

const isReceived = ({ payload = {} }: SharedNode): boolean => firstText(payload, 'direction', 'kind').startsWith('in');
const statusColours: { [status: string]: string } = { sent: 'var(--green)', generated: 'var(--muted)' };

function sharedRow(item: SharedNode, roomId?: string): Html {
  const { id = '', payload = {}, label, sharedAt = '' } = item;
  const [status, kind, person] = [
    firstText(payload, 'status'),
    firstText(payload, 'kind'),
    firstText(payload, 'contactName', 'contactEmail'),
  ];
  const words = [person && `${isReceived(item) ? 'from' : 'to'} ${person}`, !roomId && kind].filter(Boolean).join(' · ');
  sharedMail.set(id, item);
  const remove =
    roomId &&
    id &&
    iconButton({ label: 'Remove from the share', icon: 'close', small: true, press: call('_roomUnshareItem', roomId, id, 'email') });
  return row({
    title: firstText(payload, 'subject') || label || noSubject,
    figure: nearDay(firstText(payload, 'sentAt', 'receivedAt') || sharedAt),
    detail: html`${status && html`<span class="mail-status" style="color:${statusColours[status] ?? 'var(--accent)'}">${status}</span>`}<span class="cut">${words}</span>`,
    actions: remove || html``,
    press: call('_openSharedMail', id),
  });
}

function sharedMails({ shared }: RoomView): Record<'out' | 'in', SharedNode[]> {
  const mails = shared.filter(({ entityType }) => entityType === 'email_send' || entityType === 'email');
  return { out: mails.filter((item) => !isReceived(item)), in: mails.filter(isReceived) };
}

/** The card of a record that is read through a shared view. */
export function sharedColumns(view: RoomView): Html {
  const mails = sharedMails(view);
  const of = (label: string, items: SharedNode[]): Html =>
    column(
      label,
      items.length,
      items.map((item) => sharedRow(item)),
      'Nothing shared yet.',
    );
  return html`<div class="mail-columns">${of('Sent', mails.out)}${of('Received', mails.in)}</div>`;
}

/** The card in a shared account's room. */
export function roomMails(view: RoomView): Html {
  const [mails, { id }] = [sharedMails(view), view.room];
  const first = mails.out.length || !mails.in.length ? 'out' : 'in';
  const tab = (way: 'out' | 'in', label: string): Html =>
    html`<button type="button" id="rmEmBtn_${way}_${id}" class="${way === first ? 'ed-page-tab ed-tab-on' : 'ed-page-tab'}" onclick="${call('_roomEmailTab', id, way)}">${label} (${mails[way].length})</button>`;
  const rows = (way: 'out' | 'in'): Html | Html[] =>
    mails[way].length ? mails[way].map((item) => sharedRow(item, id)) : empty({ text: 'No emails shared yet.' });
  return html`<div class="tabs keys mail-tabs">${tab('out', 'Sent')}${tab('in', 'Received')}</div>
    <div id="rmEmOut_${id}" ${first === 'in' && 'hidden'}>${rows('out')}</div><div id="rmEmIn_${id}" ${first === 'out' && 'hidden'}>${rows('in')}</div>`;
}

export function _roomEmailTab(roomId: string, chosen: 'out' | 'in'): void {
  for (const [way, list] of Object.entries({ out: 'rmEmOut_', in: 'rmEmIn_' })) {
    document.getElementById(list + roomId)?.toggleAttribute('hidden', way !== chosen);
    document.getElementById(`rmEmBtn_${way}_${roomId}`)?.classList.toggle('ed-tab-on', way === chosen);
  }
}

export async function _roomUnshareItem(roomId: string, nodeId: string, what = 'item'): Promise<void> {
  const question = `Remove this ${what || 'item'} from the shared account?`;
  if (!roomId || !nodeId || !(await showConfirm(question, ['Everyone on the share loses it; your own copy is untouched.'], 'Remove')))
    return;
  const answer = await ask(removeRoomItem, { roomId, nodeId });
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Could not remove' });
  showToast({ kind: 'success', title: 'Removed from the share' });
  await on.loadSharedRoom(roomId);
}
