import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, select, textArea, type Choice } from '#core/page/kit.ts';
import { offerToShare } from '#core/page/offer-to-share.ts';
import { newId, tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { typesFrom, wordsOf } from '#day/calendar/shared/activity-types.ts';
import { _zvTodayLocal, localDay } from '#book/records/shared/calendar-day.ts';
import { noRecord, oneRecord, saveRecord } from '#book/records/shared/record-routes.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { Note } from '../../shared/note.ts';
import { _notesLooksLikeTranscript } from '../../shared/speech.ts';
import { _mentionGet, _noteMentionsTake } from '../mentions/lists.ts';
import { peopleAround } from '../mentions/people.ts';
import { _autoTagContactsFromText } from '../mentions/tag-names.ts';
import { askWhere } from './filing.ts';

/** The record that a note is filed on. */
export interface NoteTarget {
  type: string;
  id: string;
  label: string;
  record: Partial<AnyRecord>;
}

export function _zvNoteTypeLabel(key: string): string {
  const known = typesFrom(on._activityTypes).find((type) => type.key === key);
  return known ? known.label || key : wordsOf(key);
}

export function noteTypes(): Choice[] {
  const types = typesFrom(on._activityTypes).filter(({ key }) => key !== 'task' && key !== 'follow_up');
  return ['note', ...types.map(({ key }) => key), 'pricing', 'table'].map((value) => ({ value, label: _zvNoteTypeLabel(value) }));
}

/** Anything but a plain note can have a transcript, and a side that it concerns. */
export function _entityNoteTypeChange(): void {
  const type = document.getElementById('entityNoteType') as HTMLSelectElement | null;
  const options = document.getElementById('entityNoteMeetOpts');
  if (type && options) options.hidden = !type.value || type.value === 'note';
}

/** The fields of a new note. */
export function composer(noteType: string): Html {
  const box = {
    id: 'entityNoteText',
    // Saved again after an answer that got lost, it is still one note.
    'data-note': newId('note-', 8),
    placeholder: 'What was said, and what comes next? Type @ to name a person or a record',
    onfocus: call('_mentionAttach', 'entityNoteText', 'entityNoteText'),
    oninput: call('_noteTextTyped', element),
    autofocus: true,
  };
  const scopes = [
    { value: '', label: 'Decided by its words' },
    { value: 'external', label: 'With the customer' },
    { value: 'internal', label: 'Among ourselves' },
  ];
  return html`<div class="note-composer">
    ${textArea({ label: 'Note', bare: true, rows: 8, more: box })}<div id="mchips_entityNoteText" class="note-tags"></div>
    ${select({ label: 'Type', value: noteType, choices: noteTypes(), change: call('_entityNoteTypeChange'), more: { id: 'entityNoteType' } })}
    <div id="entityNoteMeetOpts" ${noteType === 'note' && 'hidden'}>
      ${select({ label: 'Scope', choices: scopes, more: { id: 'entityNoteScope' } })}
      ${checkbox({ label: 'This is the transcript of a conversation', more: { id: 'entityNoteTranscript' } })}
    </div>
    ${field({ label: 'Date', type: 'date', value: _zvTodayLocal(), more: { id: 'entityNoteDate' } })}
    ${button({ label: 'Find new contacts', icon: 'useradd', small: true, press: call('_entityPullNoteContacts', element) })}
  </div>`;
}

/** A pasted conversation is marked as the transcript that it is. */
export function _noteTextTyped(box: HTMLTextAreaElement): void {
  const mark = document.getElementById('entityNoteTranscript') as HTMLInputElement | null;
  const type = document.getElementById('entityNoteType') as HTMLSelectElement | null;
  if (!mark || !type || mark.checked || type.value !== 'note' || !_notesLooksLikeTranscript(box.value)) return;
  mark.checked = true;
  type.value = 'meeting';
  _entityNoteTypeChange();
}

function valueOf(id: string): string {
  return (document.getElementById(id) as HTMLInputElement | null)?.value ?? '';
}

/** The time of a note by the day in a date field: now for today, else that day. */
export function _noteDateIso(fieldId: string): string {
  const day = valueOf(fieldId);
  const now = new Date();
  return !day || day === localDay(now) ? now.toISOString() : new Date(`${day}T12:00`).toISOString();
}

function accountOf({ type, id, record }: NoteTarget): string {
  return type === 'company' ? id : firstText(record, 'companyId');
}

/** Whether the record was deleted while the note was written, in another window or by a colleague. */
async function isDeleted({ type, id }: NoteTarget): Promise<boolean> {
  // Pickers name a partner as a company too.
  for (const one of type === 'company' ? ['company', 'partner'] : [type]) {
    const answer = await ask(oneRecord, { type: one as TableName, id });
    if (answer.ok || answer.error !== noRecord || 'into' in answer) return false;
  }
  return true;
}

/** Files what stands in the composer on a record. Fails with a sentence; the tagged records stay with the text then. */
export async function _entitySaveNote(target: NoteTarget): Promise<void> {
  const text = valueOf('entityNoteText').trim();
  const noteType = valueOf('entityNoteType');
  const isMeeting = noteType !== '' && noteType !== 'note';
  const typed = _mentionGet('entityNoteText');
  const companyId = accountOf(target);
  const note: Partial<Note> = {
    id: document.getElementById('entityNoteText')?.dataset['note'] ?? newId('note-', 8),
    entityType: target.type,
    entityId: target.id,
    text,
    date: _noteDateIso('entityNoteDate'),
    ...(companyId && { companyId }),
    ...(isMeeting && { noteType }),
    ...(isMeeting && (document.getElementById('entityNoteTranscript') as HTMLInputElement | null)?.checked && { isTranscript: true }),
    ...(isMeeting && valueOf('entityNoteScope') && { scopeOverride: valueOf('entityNoteScope') as 'internal' }),
  };
  if (await isDeleted(target)) throw new Error(`${target.label} was deleted meanwhile. Choose where else to file it.`);
  const people = await peopleAround(target.type, target.id, companyId || firstText(target.record, 'partnerId'));
  const named = _autoTagContactsFromText(text, people);
  const mentions = [...typed, ...named.filter(({ id }) => !typed.some((one) => one.id === id))];
  if (mentions.length) note.mentions = mentions;
  const answer = await ask(saveRecord, { type: tableName('note'), record: note as Partial<AnyRecord> });
  if (!answer.ok) throw new Error(answer.error);
  _noteMentionsTake('entityNoteText');
  offerToShare({ accountId: target.id, rootType: target.type, kind: 'notes', entityType: 'note', record: answer.record, label: text });
}

/** Looks for people in the text who are not on the account yet that the note is filed on. */
export async function _entityPullNoteContacts(pressed?: HTMLButtonElement): Promise<void> {
  const text = valueOf('entityNoteText').trim();
  if (!text) return void on.showToast({ kind: 'warning', title: 'Type or paste a note first' });
  if (!on._zvNoteTgt) return askWhere();
  const { type, id, record } = on._zvNoteTgt;
  const companyId = accountOf(on._zvNoteTgt) || firstText(record, 'partnerId') || id;
  if (pressed) pressed.disabled = true;
  await on._autoExtractContactsFromNote(text, companyId, firstText(record, 'companyUrl', 'url'), { notify: true, entityType: type });
  if (pressed) pressed.disabled = false;
}
