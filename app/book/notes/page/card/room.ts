import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, select, textArea } from '#core/page/kit.ts';
import type { CardContext } from '#core/page/sections.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { textOf, type Note } from '../../shared/note.ts';
import { _noteMentionChips } from '../mentions/chips.ts';

/** What somebody put into a shared view. */
export interface SharedItem {
  entityType?: string;
  label?: string;
  sharedAt?: string;
  payload?: Partial<Note> & { author?: string };
}
declare module '#core/page/sections.ts' {
  interface CardContext {
    /** In a shared view: all that was shared into it. */
    shared?: SharedItem[];
    room?: { id: string };
  }
}

/** By room, what was typed and is not shared: it is there again when the user comes back. */
const unsent = new Map<string, string>();

const kinds = ['Note', 'Call', 'Meeting', 'Email'].map((label) => ({ value: label.toLowerCase(), label }));

function sharedNote({ payload = {}, label = '', sharedAt = '' }: SharedItem): Html {
  const meta = [payload.author || payload.createdBy, nearDay(payload.createdAt || sharedAt)].filter(Boolean).join(' · ');
  return html`<div class="shared-note"><div class="note-text">${textOf(payload) || label}</div>${_noteMentionChips(payload)}<div class="muted">${meta}</div></div>`;
}

/** The notes of a shared view, and a box for another. */
export function drawRoomNotes({ shared = [], room }: CardContext): Html {
  const id = room?.id ?? '';
  const notes = shared.filter(({ entityType }) => entityType === 'note');
  const [box, key] = [`rmNoteBox_${id}`, `rmNoteInline_${id}`];
  const more = {
    id: box,
    placeholder: 'Write a note… type @ to mention any record',
    onfocus: call('_mentionAttach', box, key),
    // Mentions come in without typing.
    oninput: call('_roomNoteTyped', id, value),
    onblur: call('_roomNoteTyped', id, value),
  };
  return html`${notes.length ? notes.map(sharedNote) : empty({ text: 'No notes yet.' })}
    <div class="shared-note">${textArea({ label: 'Note', bare: true, rows: 2, value: unsent.get(id), more })}<div id="mchips_${key}" class="note-tags"></div>
      <div class="room-line">${select({ label: 'Kind', bare: true, choices: kinds, more: { id: `rmNoteKind_${id}` } })}
        ${checkbox({ label: 'Transcript', more: { id: `rmNoteTx_${id}` } })}${button({ label: 'Save note', small: true, press: call('_roomNoteSave', id) })}</div></div>`;
}

export function _roomNoteTyped(roomId: string, text: string): void {
  if (text) unsent.set(roomId, text);
  else unsent.delete(roomId);
}

export function _roomNoteSave(roomId: string): void {
  void on._roomAddNoteInline(roomId);
}
