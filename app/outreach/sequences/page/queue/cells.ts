import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, figure, iconButton, pill, type Column } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { _buildEmailVarMap, _sub } from '#mail/templates/shared/merge-variables.ts';
import type { ScheduledEmail } from '../../shared/scheduled-email.ts';

export type QueueRow = ScheduledEmail & { who: string; isLead: boolean };

export function _humanRelativeTime(date: Date, now: Date = new Date()): string {
  const minutes = Math.floor(Math.abs(date.getTime() - now.getTime()) / 60_000);
  const hours = Math.floor(minutes / 60);
  if (!minutes) return date > now ? 'in a moment' : 'just now';
  const span = minutes < 60 ? `${minutes}m` : hours < 48 ? `${hours}h` : `${Math.floor(hours / 24)}d`;
  return date > now ? `in ${span}` : `${span} ago`;
}

export function timeWords(when: string, withYear = false): string {
  const form = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const;
  return new Date(when).toLocaleString('en-US', { ...form, ...(withYear && { year: 'numeric' }) });
}

function kindCell({ sequenceId, sequenceName, stepNum, totalSteps, kind, matchListingIds = [] }: ScheduledEmail): Html {
  const tag = (look: string, name: string, more: string | false = false): Html =>
    html`<span class="seq-kind ${look}" title="${name}"><span class="cut">${name}</span>${more && ` · ${more}`}</span>`;
  if (sequenceId) return tag('step', `⇢ ${sequenceName || sequenceId}`, Boolean(stepNum && totalSteps) && `step ${stepNum}/${totalSteps}`);
  if (kind === 'home_value') return tag('value', '⌂ Home value');
  if (kind === 'matches') return tag('matches', '⌂ New matches', matchListingIds.length > 0 && counted(matchListingIds.length, 'home'));
  return tag('', '↩ Follow-up');
}

/** Only what still waits can be late. */
function dueCell({ dueAt, status }: ScheduledEmail): Html | string {
  if (!dueAt) return '—';
  const isLate = Date.parse(dueAt) < Date.now() && (status === 'pending' || status === 'paused');
  return html`${figure(timeWords(dueAt, true), isLate ? 'late' : '')} <span class="muted sm seq-from-now">${_humanRelativeTime(new Date(dueAt))}</span>`;
}

const tones = new Map<string, 'amber' | 'green' | 'red'>([
  ['pending', 'amber'],
  ['sent', 'green'],
  ['error', 'red'],
]);

export function wordsOf(row: ScheduledEmail): string {
  const { channel, liKind, textBody, subjectOverride, followupName, inlineSubject, sequenceId } = row;
  if (channel === 'text') return `Text: ${textBody}`;
  if (channel === 'linkedin') return `LinkedIn: ${liKind === 'message' ? 'message' : 'connect request'}`;
  return subjectOverride || inlineSubject || followupName || (sequenceId ? 'No template picked' : '');
}

/** The same as its person will read it, as far as the list knows them. */
function wordsFor(row: QueueRow): string {
  const { first: firstName, last: lastName } = splitName(row.who);
  return _sub(wordsOf(row), _buildEmailVarMap({ contact: { firstName, lastName } }), '', { into: 'subject' });
}

/** Reasons that are stored as keys, in words. */
const reasonsInWords = new Map([
  ['confirmation-sent-by-cloud-function', 'Confirmed already'],
  ['event-date-moved', 'The event was moved'],
  ['event-date-moved-past', 'The event was moved'],
]);

function noteCell({ error, status, cancelReason, pauseReason, emlPath, oooShifted, resendReason }: ScheduledEmail): Html {
  const reason = status === 'cancelled' ? (reasonsInWords.get(cancelReason ?? '') ?? cancelReason) : status === 'paused' && pauseReason;
  const note =
    error ||
    reason ||
    (emlPath && 'Written as a draft file') ||
    (oooShifted && 'Moved past their absence') ||
    (resendReason && 'Again, after a bounce');
  return html`<span class="cut ${error ? 'late' : 'muted'}" title="${note || ''}">${note || ''}</span>`;
}

function actionsCell({ id, status, contactId = '', emlPath }: ScheduledEmail): Html {
  const small = true;
  const edit = (label: string): Html => iconButton({ label, icon: 'pencil', small, press: call('openScheduleEditModal', id) });
  const cancel = iconButton({ label: 'Cancel', icon: 'close', small, press: call('cancelScheduledItem', id, contactId) });
  const resume = button({
    label: 'Resume',
    icon: 'play',
    small,
    press: call('resumeScheduledItem', id),
    more: { title: 'Resume — back to pending' },
  });
  const requeue = button({
    label: 'Send for real',
    small,
    press: call('_schedRequeue', id),
    more: { title: 'Puts this draft back in the queue' },
  });
  return html`<span class="seq-acts">${iconButton({ label: 'Read this email', icon: 'eye', small, press: call('schedPreview', id) })}
    ${status === 'paused' && [edit('Edit before it goes'), resume, cancel]}
    ${status === 'pending' && [iconButton({ label: 'Send now', icon: 'play', small, press: call('sendScheduledNow', id) }), edit('Edit'), cancel]}
    ${status === 'sent' && emlPath && requeue}</span>`;
}

export const queueColumns: Column<QueueRow>[] = [
  {
    key: 'contactId',
    label: 'To',
    width: 104,
    most: 190,
    write: ({ who, isLead, contactId = '' }) =>
      html`<button type="button" class="link cut" onclick="${call('_openEntityPage', isLead ? 'lead' : 'contact', contactId)}">${who}</button>`,
  },
  { key: 'kind', label: 'Kind', width: 150, most: 300, write: kindCell },
  { key: 'followupName', label: 'Message', width: 130, most: 300, write: (row) => html`<span class="cut">${wordsFor(row)}</span>` },
  { key: 'dueAt', label: 'Due', width: 200, most: 240, write: dueCell },
  {
    key: 'status',
    label: 'Status',
    width: 104,
    most: 110,
    write: ({ status }) => (status ? pill(status.toUpperCase(), tones.get(status) ?? 'muted') : '∅'),
  },
  // In a small window what can be done stays in view, and a note, which few have, is a scroll away.
  { key: 'actions', label: 'Actions', width: 180, write: actionsCell },
  { key: 'error', label: 'Note', width: 90, most: 280, write: noteCell },
];
