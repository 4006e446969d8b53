/** The form that logs a captured text as a meeting. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { field, select } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { type AnyRecord, newId } from '#core/shared/records.ts';
import { _notesLooksLikeTranscript } from '#book/notes/shared/speech.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { _isMeetingType, typesFrom } from '#day/calendar/shared/activity-types.ts';
import { meetingOnDay } from '#day/meetings/shared/log.ts';
import type { PendingCapture } from '../../shared/selection.ts';
import { _zvSelCapAcct, _zvSelCapSugg, shown, textOf, valueOf } from './state.ts';

const internal = 'internal_meeting';
const always = new Set([internal, 'call', 'follow_up']);

export function _zvMeetTypeSelect(id: string, chosen: string = ''): Html {
  const types = typesFrom(on._activityTypes).filter(({ key }) => _isMeetingType(key) || always.has(key));
  const all = types.some(({ key }) => key === internal) ? types : [...types, { key: internal, label: 'Internal Meeting' }];
  const choices = all.map(({ key, label }) => ({ value: key, label: label || key }));
  return select({ label: 'Type', over: true, choices, value: chosen, more: { id, onchange: call('_zvMeetTypeSync', id) } });
}

/** Only a meeting with others needs an account. */
export function _zvMeetTypeSync(id: string): void {
  const isInternal = document.querySelector<HTMLSelectElement>(`#${id}`)?.value === internal;
  const [group, hintId] = id === 'zvInvType' ? ['zvInvKind', 'zvInvTypeHint'] : ['zvMeetKind', 'zvMeetTypeHint'];
  for (const radio of document.querySelectorAll<HTMLInputElement>(`input[name="${group}"]`))
    radio.checked = radio.value === (isInternal ? 'internal' : 'external');
  const hint = document.getElementById(hintId);
  const account = _zvSelCapAcct?.name ? `on ${_zvSelCapAcct.name}` : 'pick an account above';
  if (hint) hint.textContent = isInternal ? 'no account — stays off the customer timeline' : account;
}

export function meetingForm(): Html {
  const { subject, day } = _zvSelCapSugg?.meeting ?? {};
  const proposed = subject || (_zvSelCapAcct?.name ? `Meeting with ${_zvSelCapAcct.name}` : 'Meeting');
  const kinds = ['external', 'internal'].map(
    (kind) => html`<input type="radio" name="zvMeetKind" value="${kind}" ${kind === 'external' && 'checked'} />`,
  );
  return html`<div class="form">
    ${field({ label: 'Subject', over: true, full: true, value: proposed, more: { id: 'zvMeetSubj' } })}
    ${field({ label: 'Day', over: true, type: 'date', value: day || _zvTodayLocal(), more: { id: 'zvMeetDate' } })}
    ${field({ label: 'Minutes', over: true, type: 'number', value: 30, more: { id: 'zvMeetDur', min: 5, step: 5 } })}
    ${_zvMeetTypeSelect('zvMeetType', 'meeting')}<span class="hint" id="zvMeetTypeHint"></span><span hidden>${kinds}</span>
  </div>`;
}

/** Under which ids a capture's meeting and note are stored: what is tried again after a failure makes no second one. */
const idsOf = new WeakMap<PendingCapture, { meeting: string; note: string }>();

function refused(kind: 'warning' | 'error', title: string, msg: string | undefined): false {
  showToast({ kind, title, msg });
  return false;
}

/** What the form says of a meeting that the calendar doesn't know. */
function typedMeeting(account: typeof _zvSelCapAcct | undefined, day: string, text: string): object {
  return {
    activityType: valueOf('zvMeetType'),
    subject: valueOf('zvMeetSubj').trim() || 'Meeting',
    dueDate: day,
    date: day,
    meetingDurationMin: Number(valueOf('zvMeetDur')) || 30,
    source: 'capture',
    ...(account ? { companyId: account.id, entityType: 'company', entityId: account.id } : { notes: text }),
  };
}

/** Logs the meeting, with the text as its note; true once both are stored. */
export async function fileMeeting(): Promise<boolean> {
  const isInternal = document.querySelector<HTMLInputElement>('input[name="zvMeetKind"]:checked')?.value === 'internal';
  const account = isInternal ? undefined : _zvSelCapAcct;
  if (!isInternal && !account)
    return refused('warning', 'Which account is this for?', 'Pick an account first, or choose Internal Meeting.');
  const day = valueOf('zvMeetDate') || _zvTodayLocal();
  const isOver = day <= _zvTodayLocal();
  const [capture, text] = [shown, textOf()];
  const ids = (capture && idsOf.get(capture)) ?? { meeting: newId('Act-'), note: newId('note-') };
  if (capture) idsOf.set(capture, ids);
  const isTranscript = _notesLooksLikeTranscript(text);
  const found = account && isOver ? await ask(meetingOnDay, { companyId: account.id, day }) : undefined;
  // What the calendar says of a meeting holds: only the text comes to it.
  const known = found?.ok ? found.meeting : undefined;
  const transcript = { transcriptId: ids.note, transcriptLinkedAt: new Date().toISOString() };
  const record = {
    id: known?.id ?? ids.meeting,
    ...(!known && typedMeeting(account, day, text)),
    status: isOver ? 'done' : 'open',
    ...(isOver && { outcome: 'held', heldVia: 'user' }),
    ...(account && isTranscript && !known?.transcriptId && transcript),
  };
  const saved = await ask(saveRecord, { type: 'activity', record: record as AnyRecord });
  if (!saved.ok) return refused('error', 'The meeting was not logged', saved.error);
  if (account) {
    const onMeeting = { id: ids.note, activityId: record.id, ...(isTranscript && { isTranscript }) };
    if (!(await on._selCtxNoteDo(account, 'meeting', text, onMeeting))) return false;
    void on._zvCapAfterMeeting(account.id, account.name);
  }
  const place = known ? `On “${known.subject || 'the meeting'}” of that day` : (account?.name ?? 'Internal');
  showToast({ kind: 'success', title: 'Meeting logged', msg: place });
  return true;
}
