import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import { mentionsOf, type Note } from '../../shared/note.ts';
import { _mentionGet } from './lists.ts';

/** Shows the records tagged in a box, each with a mark that takes it out again. */
export function _mentionRenderChips(key: string): void {
  const place = document.getElementById(`mchips_${key}`);
  if (!place) return;
  const tagged = _mentionGet(key);
  const one = ({ label }: { label?: string }, at: number): Html =>
    html`<span class="note-tag">@${label}<button type="button" aria-label="Remove ${label}" onclick="${call('_mentionRemove', key, at)}">${icon('close', 'xs')}</button></span>`;
  place.innerHTML = tagged.length ? html`<span class="muted">Tagged</span>${tagged.map(one)}`.text : '';
}

export function _mentionRemove(key: string, at: number): void {
  _mentionGet(key).splice(at, 1);
  _mentionRenderChips(key);
}

/** The records that a saved note names; a press opens one. */
export function _noteMentionChips(note: Pick<Note, 'mentions' | 'taggedContacts'>): Html | '' {
  const named = mentionsOf(note);
  if (!named.length) return '';
  return html`<span class="note-tags">${named.map(({ type, id, label }) =>
    type && id
      ? html`<button class="note-tag" type="button" title="Open record" onclick="${call('_entityOpenLinked', type, id)}">@${label}</button>`
      : html`<span class="note-tag">@${label}</span>`,
  )}</span>`;
}
