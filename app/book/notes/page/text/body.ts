import { attributes, html, type Html } from '#core/page/html.ts';
import { linked } from '#core/page/linked.ts';
import { _noteHasTable, _noteTableHtml } from './table.ts';

const previewLength = 110;
const shortestPreview = 60;

function preview(text: string): string {
  const start = text.slice(0, previewLength);
  const space = start.lastIndexOf(' ');
  return `${space > shortestPreview ? start.slice(0, space) : start}...`;
}

function collapsible(noteId: string | undefined, short: Html, whole: Html): Html {
  return html`<div${attributes({ id: noteId && `noteBody_${noteId}` })}><div class="note-collapsed note-text">${short}</div><div class="note-full" hidden>${whole}</div></div>`;
}

/** The text of a note: its beginning, with the rest a press away, or all of it. A table is never cut. */
export function _noteBodyHtml(text: string, noteId?: string, full = false): Html {
  const hasTable = _noteHasTable(text);
  const whole = hasTable ? _noteTableHtml(text) : html`<div class="note-text">${linked(text)}</div>`;
  if (full || (!hasTable && text.length <= previewLength)) return whole;
  const short = hasTable ? html`${text.split('\n')[0]}<span class="muted"> — table…</span>` : html`${preview(text)}`;
  return collapsible(noteId, short, whole);
}

export function _noteToggleNid(button: HTMLElement, noteId: string): void {
  const body = document.getElementById(`noteBody_${noteId}`);
  const short = body?.querySelector<HTMLElement>('.note-collapsed');
  const whole = body?.querySelector<HTMLElement>('.note-full');
  if (!short || !whole) return;
  short.hidden = whole.hidden;
  whole.hidden = !short.hidden;
  button.textContent = whole.hidden ? 'Show more' : 'Show less';
}
