import { html, type Html } from '#core/page/html.ts';
import { pill } from '#core/page/kit.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { Note } from '../../shared/note.ts';
import { _noteIsMeeting, _noteTs, _zvNoteIsTx } from '../../shared/row.ts';

const held = [
  ' met with ',
  ' met w ',
  ' meeting with ',
  ' meeting held ',
  ' had a meeting',
  ' good meeting',
  ' great meeting',
  ' productive meeting',
  ' call with ',
  ' had a call',
  ' call held',
  ' spoke with ',
  ' spoke to ',
  ' talked with ',
  ' talked to ',
  ' demo ',
  ' demoed ',
  ' onsite ',
  ' on-site ',
  ' kickoff ',
  ' kick-off ',
  ' intro call',
  ' discovery call',
  ' conversation with ',
];

/** Whether a text reads as a meeting or call that took place. */
export function _clientIsMeeting(text: string): boolean {
  const said = ` ${text.toLowerCase()} `;
  return held.some((phrase) => said.includes(phrase));
}

/** What kind of meeting a note tells of, and its day; nothing for any other note. */
export function _noteMeetingPills(note: Note): Html | '' {
  if (!_noteIsMeeting(note)) return '';
  const at = _noteTs(note);
  const { scopeOverride: scope } = note;
  return html`<div class="note-pills">
    ${pill(note.noteType === 'call' ? 'Call' : 'Meeting')}${_zvNoteIsTx(note) && pill('Transcript', 'muted')}
    ${scope && pill(scope === 'external' ? 'External' : 'Internal', 'muted')}
    ${at > 0 && html`<b class="num">${nearDay(new Date(at))}</b>`}
  </div>`;
}
