import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, chip, openDialog } from '#core/page/kit.ts';
import type { Note } from '../../shared/note.ts';
import { deleteNote, setNoteMeta, type NoteMeta, type Scope, type Tone } from '../../shared/note-routes.ts';
import { _noteToneInfo } from '../../shared/tone.ts';
import { _noteMeetingPills } from '../meeting/pills.ts';
import { _ceNotesCache, updateCached } from './cache.ts';

const toneClass = { Positive: 'green', Negative: 'red', Neutral: 'muted' };

/** How a note sounds, where that is worth a word; filled when it was set by hand. */
export function toneChip(note: Note): Html {
  const { label, manual } = _noteToneInfo(note);
  const title = manual ? 'Set by hand' : 'Read from the words';
  const looks = `pill ${toneClass[label]} ${manual ? 'by-hand' : ''}`;
  return html`<span id="toneChip_${note.id}" class="${looks}" title="${title}" ${!manual && label === 'Neutral' && 'hidden'}>${label}</span>`;
}

const scopeLabels = { internal: 'Internal', external: 'External' };

export function scopeChip({ id, scopeOverride: scope }: Note): Html {
  return html`<span id="scopeChip_${id}" class="pill muted by-hand" ${!scope && 'hidden'}>${scope ? scopeLabels[scope] : 'Auto'}</span>`;
}

function choices(note: Note): Html {
  const { id, toneOverride = 'auto', scopeOverride = 'auto' } = note;
  const tone = (value: Tone | 'auto', label: string): Html =>
    chip({ label, on: toneOverride === value, press: call('_setNoteMeta', id, 'tone', value) });
  const scope = (value: Scope | 'auto', label: string): Html =>
    chip({ label, on: scopeOverride === value, press: call('_setNoteMeta', id, 'scope', value) });
  return html`<h4>Tone</h4>
    <div class="note-chips">${tone('auto', 'From its words')}${tone('positive', 'Positive')}${tone('neutral', 'Neutral')}${tone('negative', 'Negative')}</div>
    <h4>Scope</h4>
    <div class="note-chips">${scope('auto', 'From its words')}${scope('external', 'With the customer')}${scope('internal', 'Among ourselves')}</div>`;
}

/** The window in which a note's tone and scope are set, and the note is deleted. */
export function _noteMetaModal(noteId: string): void {
  const note = _ceNotesCache[noteId];
  if (!note) return;
  const open = document.querySelector('#noteMetaOverlay .dialog-body');
  if (open) {
    open.innerHTML = choices(note).text;
    return;
  }
  openDialog({
    id: 'noteMetaOverlay',
    title: 'About this note',
    width: 480,
    body: choices(note),
    actions: [
      button({ label: 'Delete note', icon: 'trash', kind: 'danger', press: call('_deleteNote', noteId) }),
      html`<span class="grow"></span>`,
      button({ label: 'Done', kind: 'primary', press: call('_dialogClose', element) }),
    ],
  });
}

export async function _setNoteMeta(noteId: string, field: 'tone' | 'scope', value: string): Promise<void> {
  const name = `${field}Override` as const;
  const answer = await ask(setNoteMeta, { noteId, [name]: value } as unknown as NoteMeta);
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not save', msg: answer.error });
  updateCached(noteId, { [name]: value === 'auto' ? undefined : value } as Partial<Note>);
  const note = _ceNotesCache[noteId];
  if (!note) return;
  for (const fresh of [toneChip(note), scopeChip(note)]) {
    const id = / id="([^"]+)"/.exec(fresh.text)?.[1] ?? '';
    const chip = document.getElementById(id);
    if (chip) chip.outerHTML = fresh.text;
  }
  // The scope of a meeting stands among its pills.
  const pills = document.querySelector(`#${CSS.escape(`ntdet_${noteId}`)} > .note-pills`);
  if (pills) pills.outerHTML = String(_noteMeetingPills(note));
  _noteMetaModal(noteId);
}

export async function _deleteNote(noteId: string): Promise<void> {
  if (!noteId || !(await on.showConfirm('Delete this note? This cannot be undone.', [], 'Delete'))) return;
  document.querySelector<HTMLDialogElement>('#noteMetaOverlay')?.close();
  const answer = await ask(deleteNote, { noteId });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not delete', msg: answer.error });
  delete _ceNotesCache[noteId];
  on.showToast({ kind: 'success', title: 'Note deleted' });
  await on._zvCardRefresh(['notes']);
}
