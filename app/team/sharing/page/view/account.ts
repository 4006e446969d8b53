// What is done with the shared account as a whole, and with its people.
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, facts, field } from '#core/page/kit.ts';
import { withoutMarks } from '#ai/models/shared/own-words.ts';
import { runPrompt } from '#ai/models/shared/run-prompt.ts';
import { auditSite } from '#book/companies/shared/analysis.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { phoneFields } from '#outreach/texts/shared/phone.ts';
import { rootNodeOf } from '../../shared/room-rules.ts';
import { accountSummary, editableFields } from '../../shared/room-words.ts';
import { updateRoot } from '../../shared/share-routes.ts';
import { say } from '../pieces.ts';
import { _ensureMyIdentity, _roomIsMine } from './identity.ts';
import { _roomCloseMini, _roomMiniModal, whileMini } from './mini-modal.ts';
import { isOwn } from './section-body.ts';
import { _roomFetch, agreed, changed, pushNote } from './push.ts';

const insightPrompt =
  'Here is a CRM account. Give 3-4 concise, actionable sales insights (relationship status, risks, next best actions). Plain prose.';
export let _roomLastInsight: { roomId: string; txt: string } | undefined;

export async function _roomEditAccount(roomId: string): Promise<void> {
  const read = await _roomFetch(roomId);
  if (!read) return;
  const { entityType = '', payload = {} } = rootNodeOf({ ...read.room, nodes: read.nodes }) ?? {};
  const fields = editableFields(payload).filter(([key]) => !isOwn(entityType, payload, key));
  const inputs = fields.map(([key, value]) => field({ label: labelOf(key), value, more: { 'data-k': key } }));
  _roomMiniModal('Edit account info', html`<div class="room-fields">${inputs}</div>`, 'Save', call('_roomEditAccountGo', roomId));
  for (const input of document.querySelectorAll<HTMLInputElement>('#roomMiniModal [data-k]')) {
    input.classList.add('rmAcctF');
    // As the field shows it: a text of several lines has lost its breaks, which is no edit.
    input.defaultValue = input.value;
  }
}

/** Sends only what was typed over, so that what others changed meanwhile stays. */
export async function _roomEditAccountGo(roomId: string): Promise<void> {
  const edited = [...document.querySelectorAll<HTMLInputElement>('dialog[open] .rmAcctF')].filter((one) => one.value !== one.defaultValue);
  if (!edited.length) return _roomCloseMini();
  const fields = Object.fromEntries(edited.map(({ dataset, value }) => [dataset['k'], value]));
  const isDone = await whileMini(async () => {
    if (!(await agreed(roomId, 'account update'))) return false;
    const answer = await ask(updateRoot, { roomId, fields });
    if (!answer.ok) say('error', 'Failed', answer.error);
    return answer.ok;
  });
  if (isDone) await changed(roomId, 'Account updated');
}

export async function _roomAiInsights(roomId: string): Promise<void> {
  say('info', 'Analyzing…');
  const read = await _roomFetch(roomId);
  if (!read) return say('error', 'Failed');
  const userPrompt = `${insightPrompt}\n\n${accountSummary(read.room, read.nodes)}`;
  const answer = await ask(runPrompt, { userPrompt, promptName: 'shared_account_insight' });
  if (!answer.ok) return say('error', 'AI error', answer.error);
  const txt = withoutMarks(answer.text);
  _roomLastInsight = { roomId, txt };
  _roomMiniModal('AI insights', html`<p class="room-text room-insight">${txt}</p>`, 'Save as note', call('_roomSaveInsightGo'));
}

export async function _roomSaveInsightGo(): Promise<void> {
  if (!_roomLastInsight) return;
  const { roomId, txt } = _roomLastInsight;
  const note = { text: `[AI insight] ${txt}`, createdAt: new Date().toISOString() };
  if (await whileMini(() => pushNote(roomId, 'AI insight', note))) await changed(roomId, 'Saved as note');
}

export async function _roomEnrollSeq(roomId: string): Promise<void> {
  const [read] = await Promise.all([_roomFetch(roomId), _ensureMyIdentity()]);
  if (!read) return;
  const own = 'Open the account and enroll them from its Contacts card — a share does not need accepting by the person who sent it.';
  if (_roomIsMine(read.room)) return say('info', 'These are already your contacts', own);
  if (read.room.accepted) return say('info', 'Accepted account', 'Enroll its contacts from your CRM.');
  const why = html`<p>Enrolling contacts in a sequence needs them as real records. Accept the shared account first — then enroll its contacts from your CRM.</p>`;
  _roomMiniModal('Accept to enroll', why, 'Accept now', call('_roomAcceptToEnroll', roomId));
}

export function _roomAcceptToEnroll(roomId: string): void {
  _roomCloseMini();
  void on._roomAcceptFromModal(roomId);
}

export async function _roomRunLighthouse(roomId: string, url: string, pressed: HTMLButtonElement): Promise<void> {
  if (!url) return say('error', 'No account URL');
  // Before the notice, whose echo would have the footer's line to itself.
  const [label, status] = [pressed.textContent || 'Re-run', on._procStatus(`Auditing ${url}…`)];
  say('info', 'Auditing… this can take ~20s');
  Object.assign(pressed, { disabled: true, textContent: 'Running…' });
  const answer = await ask(auditSite, { entityType: 'shared_room', entityId: roomId, url });
  Object.assign(pressed, { disabled: false, textContent: label });
  if (!answer.ok) {
    status.error(answer.error || 'Audit failed');
    return say('error', answer.error || 'Audit failed');
  }
  status.done('Audit complete');
  await changed(roomId, 'Audit complete');
}

export function _roomOpenSharedContact(roomId: string, email: string): void {
  const contact = { email, ...on._entityContactObjs[email] };
  const name = firstText(contact, 'name') || personName(contact) || email || 'Contact';
  const numbers = new Set(phoneFields.flatMap((key) => firstText(contact, key) || []));
  const told = {
    Title: firstText(contact, 'jobTitle', 'title'),
    Company: firstText(contact, 'company'),
    Email: email,
    Phone: [...numbers].join(', '),
  };
  const lines = Object.entries(told).filter(([, text]) => text);
  const write = call('_roomComposeTo', roomId, firstText(contact, 'id'), email, name);
  const compose = email && html`<div>${button({ label: '✉ Compose email', kind: 'line', press: write })}</div>`;
  _roomMiniModal(name, html`${lines.length ? facts(lines) : html`<p class="muted">No additional details shared.</p>`}${compose}`);
}

export function _roomComposeTo(roomId: string, contactId: string, email: string, name: string): void {
  _roomCloseMini();
  on._entityComposeContact(contactId, email, name, roomId);
}

/** The text of a mail's HTML; nothing of it runs or loads. */
export function _stripHtml(markup = ''): string {
  const broken = markup.replace(/<\/p>/gi, '</p>\n\n').replace(/<br\s*\/?>/gi, '\n');
  return new DOMParser().parseFromString(broken, 'text/html').body.textContent.replaceAll('\u00a0', ' ').trim();
}
