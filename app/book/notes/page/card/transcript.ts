import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { _txVttReader } from '#day/meetings/shared/transcript-readers.ts';
import { textOf, type Note } from '../../shared/note.ts';
import { _zvNoteIsTx } from '../../shared/row.ts';
import { _noteBodyHtml } from '../text/body.ts';

/** A transcript that is longer stands behind a button, so that it doesn't flood the card. */
export const _ZV_TX_INLINE = 1200;
const leadLength = 700;

/** A note as one reads it: a file of cues as a line for each turn, with who speaks. */
export function readableText(note: Partial<Note>, most: number = Infinity): string {
  const text = textOf(note).slice(0, most);
  return _zvNoteIsTx(note) && text.includes('-->') ? _txVttReader(text).text : text;
}

export function _zvNoteTxBody(note: Partial<Note>, text: string, key: string): Html {
  if (!_zvNoteIsTx(note) || text.length <= _ZV_TX_INLINE) return _noteBodyHtml(text, note.id, true);
  const label = `Show full transcript · ${text.length.toLocaleString()} characters`;
  const show = button({
    label,
    small: true,
    press: call('_zvNoteTxToggle', key, element),
    more: { id: `nttxb_${key}`, title: 'The full recording text' },
  });
  return html`${!note.aiEvaluation && html`<div class="note-text">${text.slice(0, leadLength).trim()}…</div>`}${show}
    <div class="note-text" id="nttx_${key}" hidden>${text}</div>`;
}

export function _zvNoteTxToggle(key: string, button: HTMLElement): void {
  const whole = document.getElementById(`nttx_${key}`);
  if (!whole) return;
  whole.hidden = !whole.hidden;
  button.dataset['label'] ??= button.textContent;
  button.textContent = whole.hidden ? button.dataset['label'] : 'Hide transcript';
}
