/** Notes of the chosen record: a form beside the history, and a quick one in a dialog. */
import { nearDay } from '#book/records/shared/near-day.ts';
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { isTicked, needed, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, partHead, select, textArea } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import type { Mention, Note } from '#book/notes/shared/note.ts';
import { _sortNotesDesc } from '#book/notes/shared/row.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { _ddState } from '../state.ts';
import { peopleHere } from './contacts.ts';
import { fill, showAgain } from './place.ts';
import { filedHere } from './save.ts';
import type { DeepDiveSection } from './section.ts';

/** How many notes there are, and how far they reach; the notes themselves stand in the history. */
export function _ddNotesSection(notes: readonly Note[]): Html {
  const external = notes.filter(({ scopeOverride }) => scopeOverride === 'external').length;
  const newest = _sortNotesDesc(notes)[0]?.createdAt;
  const last = newest && ` · last ${nearDay(newest)}`;
  const words = `${counted(notes.length, 'note')} · ${notes.length - external} internal · ${external} external${last || ''}`;
  return html`${partHead({ title: 'Notes timeline' })}<p class="dd-line muted">${notes.length ? words : 'No notes yet — add one here.'}</p>`;
}

const kinds = [
  { value: 'note', label: 'Note' },
  { value: 'meeting', label: 'Meeting' },
  { value: 'call', label: 'Call' },
];

function scope(value: string, label: string, checked: boolean): Html {
  return html`<label class="row"><input type="radio" name="ddNoteScope" value="${value}" ${checked && 'checked'} />${label}</label>`;
}

function formHtml(notes: readonly Note[]): Html {
  const box = {
    id: 'ddNoteText2',
    placeholder: 'Type @ to name a person or a record',
    onfocus: call('_mentionAttach', 'ddNoteText2', 'ddNoteText2'),
  };
  return html`${_ddNotesSection(notes)}<div class="dd-form">
    ${textArea({ label: 'Note', bare: true, rows: 7, more: box })}<div id="mchips_ddNoteText2" class="note-chips"></div>
    <p class="dd-acts" role="radiogroup" aria-label="Who may read it">${scope('internal', 'Internal', true)}${scope('external', 'External', false)}</p>
    ${select({ label: 'Type', choices: kinds, more: { id: 'ddNoteType' } })}${field({ label: 'Date', type: 'date', more: { id: 'ddNoteDate' } })}
    ${checkbox({ label: 'This is the transcript', more: { id: 'ddNoteTranscript' } })}
    <p class="dd-acts"><span class="grow"></span>${button({ label: 'Enter note', kind: 'primary', small: true, press: call('_ddAddNoteSave2', element) })}</p></div>`;
}

/**
 * Files a note on the record that is chosen now, tagged with those of `people` whom it names; it is given back once it is
 * stored. A refusal is said, and the text stays.
 */
async function store(
  boxId: string,
  text: string,
  more: Partial<Note>,
  pressed: HTMLButtonElement,
  people?: Promise<AnyRecord[]>,
): Promise<Note | undefined> {
  const createdAt = new Date().toISOString();
  const note: Note = { id: `note-${Date.now()}`, ...filedHere(), text, createdAt, ...more };
  const [picked, done] = [on._mentionGet(boxId), atWork(pressed, 'Saving…')];
  const named = on._autoTagContactsFromText(text, await people);
  const mentions = new Map([...picked, ...named].map((one) => [(one as Mention).id, one]));
  if (mentions.size) note.mentions = [...mentions.values()];
  const answer = await ask(saveRecord, { type: tableName('note'), record: note as AnyRecord });
  done();
  if (answer.ok) {
    on._noteMentionsTake(boxId);
    return note;
  }
  showToast({ kind: 'error', title: answer.error || 'Failed' });
  return undefined;
}

/** Saves the form beside the notes. A transcript is then evaluated. */
export async function _ddAddNoteSave2(pressed: HTMLButtonElement): Promise<void> {
  const text = typed('ddNoteText2');
  if (!text) return document.getElementById('ddNoteText2')?.focus();
  if (pressed.disabled) return;
  const { entityType, companyId = '' } = _ddState;
  const [noteType, day] = [typed('ddNoteType'), typed('ddNoteDate')];
  const isMeeting = noteType === 'meeting' || noteType === 'call';
  const isTranscript = isMeeting && isTicked('ddNoteTranscript');
  const scopeOverride =
    document.querySelector<HTMLInputElement>('[name=ddNoteScope]:checked')?.value === 'external' ? 'external' : 'internal';
  const note = await store(
    'ddNoteText2',
    text,
    {
      scopeOverride,
      ...(day && { createdAt: new Date(`${day}T12:00`).toISOString() }),
      ...(isMeeting && { noteType }),
      ...(isTranscript && { isTranscript }),
    },
    pressed,
    peopleHere(),
  );
  if (!note) return;
  showToast({ kind: 'success', title: isTranscript ? 'Transcript saved — evaluating…' : 'Note added' });
  const box = document.querySelector<HTMLTextAreaElement>('#ddNoteText2');
  if (box?.value.trim() === text) box.value = '';
  box?.closest('.dd-form')?.classList.remove('editing');
  await showAgain('notes');
  await on._autoExtractContactsFromNote(text, companyId, '', { notify: false, entityType });
  if (!isTranscript) return;
  await on._noteEvaluateMeeting(note.id);
  await showAgain('notes');
}

/** Opens the quick note. */
export function _ddAddNote(): void {
  on._mentionClear('ddNoteText');
  const box = {
    id: 'ddNoteText',
    autofocus: true,
    placeholder: 'Type @ to name a person or a record',
    onfocus: call('_mentionAttach', 'ddNoteText', 'ddNoteText'),
  };
  on._ddModal(
    'Add a note',
    html`${textArea({ label: 'Note', bare: true, rows: 6, more: box })}<div id="mchips_ddNoteText" class="note-chips"></div>
      <p class="dd-acts"><span class="grow"></span>${button({ label: 'Cancel', press: call('_ddCloseModal') })}${button({ label: 'Save', kind: 'primary', press: call('_ddAddNoteSave', element) })}</p>`,
  );
}

export async function _ddAddNoteSave(pressed: HTMLButtonElement): Promise<void> {
  const text = needed('ddNoteText');
  if (!text || pressed.disabled || !(await store('ddNoteText', text, {}, pressed))) return;
  on._ddCloseModal();
  showToast({ kind: 'success', title: 'Note added' });
  await showAgain('notes');
}

export const notes: DeepDiveSection = {
  key: 'notes',
  label: 'Notes',
  cards: ['notes'],
  isCard: true,
  drawn({ notes: read = [] }) {
    _ddState.notesAll = read;
    // What is being written stays.
    if (!document.querySelector('#ddCol4 .editing')) fill('ddCol4', formHtml(read));
  },
};
