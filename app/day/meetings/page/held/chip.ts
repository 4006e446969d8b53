/** Says under a meeting's row what became of it, and takes the user's word. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { _zvNoteIsTx, type HistoryRow } from '#book/notes/shared/row.ts';
import { dayOfMeeting, decideMeeting, isMeeting, type Outcome } from '../../shared/log.ts';

const choice = (label: string, press: Call, more: { title?: string; class?: string } = {}): Html =>
  html`<button${attributes({ type: 'button', onclick: press, ...more })}>${label}</button>`;

const known: { readonly [via: string]: string } = {
  recording: ' · recorded',
  auto: ' · logged automatically',
  user: ' · you said so',
};

export function heldHtml(meeting: Activity, isRecorded: boolean): Html | '' {
  const { id, subject = '', status, outcome, heldVia = '', rescheduleMail, afterAt, meetingStart, date = '', allDay } = meeting;
  const decide = (label: string, word: Outcome): Html => choice(label, call('_zvMeetingHeld', id, word));
  if (status === 'done' && (outcome === 'held' || isRecorded)) {
    const fix = call('_zvMeetingFix', id, allDay ? dayOfMeeting(meeting) : meetingStart || date, subject.slice(0, 120));
    const isGuess = heldVia === 'auto' && !isRecorded;
    return html`<span><span class="ok">✓ Held</span>${isRecorded ? known['recording'] : known[heldVia]}</span>
      ${isGuess && html`${decide('Not held?', 'not_held')}${decide('Rescheduled?', 'rescheduled')}`}
      ${choice('Add a note', call('_zvMeetingNote', id))}
      ${choice('Fix date or account', fix, { title: 'Change the day it was held, or the account it is on' })}
      ${choice(afterAt ? 'Followed up ›' : 'After the meeting ›', call('_zvMeetingAfter', id), { class: 'next' })}`;
  }
  if (status === 'cancelled') return outcome === 'not_held' ? html`<span>✗ Not held</span>${decide('It was held', 'held')}` : '';
  if (status !== 'done' && rescheduleMail)
    return html`<span class="soon">⚠ ${rescheduleMail.from} wrote “${rescheduleMail.said}”</span>
      ${decide('Held anyway', 'held')}${decide('Rescheduled', 'rescheduled')}${decide('Not held', 'not_held')}`;
  if (status !== 'done' && outcome === 'rescheduled')
    return html`<span class="soon">↻ Rescheduled</span>${choice('Set the new time', call('_actEditTask', id))}`;
  return '';
}

const holderId = (id: string): string => `zvHeld_${id}`;
const isSettled = ({ status }: Activity): boolean => status === 'done' || status === 'cancelled';
const holder = (meeting: Activity, content: Html): Html =>
  html`<div class="${isSettled(meeting) ? 'held settled' : 'held'}" id="${holderId(meeting.id)}">${content}</div>`;

/** The line under a row of a record's history; nothing for what is no meeting. */
export function chipFor(row: HistoryRow): Html | '' {
  const { _act, _meetingAct: meeting } = row;
  if (!meeting) {
    const held = _act && isMeeting(_act) ? heldHtml(_act, false) : '';
    return _act && held ? holder(_act, held) : '';
  }
  const about = html`<span>↳ ${meeting.subject?.slice(0, 90) || 'the meeting'}</span>`;
  if (row._isFurther) return html`<div class="held">${about}</div>`;
  const isRecorded = _zvNoteIsTx(row) || Boolean(meeting.transcriptId) || meeting.heldVia === 'recording';
  return holder(meeting, html`${about}${heldHtml(meeting, isRecorded)}`);
}

export function _zvMeetingAfter(id: string): void {
  void on._zvOpenAfterMeeting(id);
}

export async function _zvMeetingHeld(id: string, outcome: Outcome): Promise<void> {
  const place = document.getElementById(holderId(id));
  place?.classList.add('busy');
  const answer = await ask(decideMeeting, { activityId: id, outcome });
  place?.classList.remove('busy');
  place?.querySelector('.late')?.remove();
  if (!answer.ok) {
    place?.insertAdjacentHTML('beforeend', html`<span class="late" role="alert">${answer.error || 'Not saved'}</span>`.text);
    return;
  }
  if (place) place.outerHTML = holder(answer.activity, heldHtml(answer.activity, false) || html`<span>Saved</span>`).text;
  if (outcome === 'rescheduled') await on._actEditTask(id);
}
