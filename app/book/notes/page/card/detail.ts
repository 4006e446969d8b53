import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit.ts';
import { linked } from '#core/page/linked.ts';
import { mailTexts, type MailThread } from '#mail/mailbox/shared/record-mail.ts';
import type { Note } from '../../shared/note.ts';
import { _noteIsMeeting, _zvNoteIsTx, type HistoryRow } from '../../shared/row.ts';
import { evaluationOf } from '../meeting/evaluation.ts';
import { _noteMeetingPills } from '../meeting/pills.ts';
import { _noteMentionChips } from '../mentions/chips.ts';
import { photosBeside } from './cache.ts';
import { mailRow } from './history.ts';
import { scopeChip, toneChip } from './meta.ts';
import { tasksButton } from './tasks.ts';
import { _zvNoteTxBody, readableText } from './transcript.ts';

function noteWays(note: Note): Html {
  const { id, aiEvaluation, previousText } = note;
  const evaluate = aiEvaluation ? 'Evaluate again' : 'Evaluate';
  return html`<div class="note-ways">
    ${toneChip(note)}${!_noteIsMeeting(note) && scopeChip(note)}
    ${note.sharedToRoom && html`<span class="sm muted" title="Everybody on the shared account reads it">In the shared account</span>`}<span class="grow"></span>
    ${_noteIsMeeting(note) && button({ label: evaluate, icon: 'sparkle', small: true, press: call('_noteEvaluateMeeting', id, element) })}
    ${_noteIsMeeting(note) && iconButton({ label: 'Share this meeting', icon: 'share', small: true, press: call('_zvTxShare', id, element), more: { 'aria-haspopup': 'menu' } })}
    ${!_noteIsMeeting(note) && iconButton({ label: 'Share', icon: 'share', small: true, press: call('_shareEntityNote', id), more: { title: 'Share this note into the shared account view' } })}
    ${previousText !== undefined && button({ label: 'Undo edit', icon: 'undo', small: true, press: call('_zvNoteEditUndo', id) })}
    ${!_zvNoteIsTx(note) && tasksButton(note)}
    ${button({ label: 'Tag', icon: 'tag', small: true, press: call('_noteRelateOpen', id) })}
    ${button({ label: 'Edit', icon: 'pencil', small: true, press: call('_zvNoteEditOpen', id) })}
    ${iconButton({ label: 'Tone, scope, delete', icon: 'more', small: true, press: call('_noteMetaModal', id) })}
  </div>`;
}

function ofNote(note: Note & Pick<HistoryRow, '_isTheirs'>): Html {
  return html`${_noteMeetingPills(note)}${_zvNoteTxBody(note, readableText(note), note.id)}${_noteMentionChips(note)}${evaluationOf(note)}${!note._isTheirs && noteWays(note)}`;
}

function ofActivity({
  id,
  notes = '',
  description,
  details,
}: NonNullable<HistoryRow['_act']> & { description?: string; details?: string }): Html {
  const open = button({ label: 'Open', icon: 'pencil', small: true, press: call('_activityDetailModal', id) });
  return html`<div class="note-text">${linked(notes || description || details || 'Nothing was noted.')}</div><div class="note-ways"><span class="grow"></span>${open}</div>`;
}

function ofMail(id: string, thread: NonNullable<HistoryRow['_mail']>): Html {
  const hide = call('_zvTlMailHide', encodeURIComponent(thread.key), false);
  return html`${on._zvMailThreadDetailHtml(thread, photosBeside(id))}
    <div class="note-ways"><span class="grow"></span>${button({ label: 'Take off this timeline', icon: 'eyeoff', small: true, press: hide })}</div>`;
}

/** All of a row, as it shows once the row is opened. */
export function detailOf(row: HistoryRow): Html {
  if (row._mail) return ofMail(row.id, row._mail);
  if (row._meetingAct?.notes && !row._isFurther) return html`${ofNote(row)}${ofActivity(row._meetingAct)}`;
  return row._act ? ofActivity(row._act) : ofNote(row);
}

/** Brings what a row shows only once it is opened: the words of its mails. */
export async function loadDetail({ _mail: thread }: HistoryRow): Promise<void> {
  const missing = thread?.msgs.filter(({ text }) => text === undefined) ?? [];
  if (!missing.length) return;
  const answer = await ask(mailTexts, { ids: missing.map(({ id }) => id).join(',') });
  if ('texts' in answer) for (const mail of missing) mail.text = answer.texts[mail.id] ?? '';
}

/** The same for the conversations that stand open: the card is about to be drawn anew. */
export async function loadOpen(threads: readonly MailThread[]): Promise<void> {
  const open = [...document.querySelectorAll<HTMLElement>('[data-ntrow]:has([aria-expanded=true])')].map(({ dataset }) => dataset['ntrow']);
  const rows = threads.map(mailRow).filter(({ id }) => open.includes(id));
  await Promise.all(rows.map(loadDetail));
}

/** Draws an open row anew, as it is read. */
export function redrawDetail(row: HistoryRow): void {
  const place = document.getElementById(`ntdet_${row.id}`);
  if (!place) return;
  place.innerHTML = detailOf(row).text;
  place.classList.remove('editing');
  // The newest of its mails stands last.
  place.querySelector('.thread-box')?.lastElementChild?.lastElementChild?.scrollIntoView({ block: 'nearest' });
}
