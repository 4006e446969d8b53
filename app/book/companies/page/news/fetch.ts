import { ask, noServer } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { skeleton } from '#core/page/kit/waiting.ts';
import type { TableName } from '#core/shared/records.ts';
import { type NewsFields, readNews, watchNews } from '../../shared/news.ts';
import { _newsMountPaint } from './items.ts';

const notLoaded = 'Could not load news.';

/** The page's copy of the record, while its page is the one that is open. */
function openRecord(type: string | undefined, id: string | undefined): NewsFields | undefined {
  const state = on._entityDetailState;
  return state?.type === type && state?.id === id ? (state?.record as NewsFields) : undefined;
}

/** Fetches the headlines of the record that the button names, or of a search that belongs to none. */
export async function _newsCardFetch(button: HTMLButtonElement): Promise<void> {
  const { type, id, mount = '', q = '', name } = button.dataset;
  const place = document.getElementById(mount);
  if (!place) return;
  const typed = document.querySelector<HTMLInputElement>(`#${CSS.escape(q || 'none')}`)?.value.trim();
  place.innerHTML = html`<p class="news-line" role="status">Loading… ${skeleton(40)}</p>`.text;
  button.disabled = true;
  const answer = await ask(readNews, type && id ? { type: type as TableName, id, ...(typed && { q: typed }) } : { q: typed || name || '' });
  button.disabled = false;
  _newsMountPaint(place, !answer.ok && answer.error === noServer ? { ok: false, error: notLoaded } : answer);
  if (!answer.ok) return;
  button.textContent = 'Refresh';
  const record = openRecord(type, id);
  const { at, prevAt = '', q: search, items = [], fresh = 0 } = answer;
  if (answer.saved && record) record._newsCache = { at, prevAt, q: search, items, fresh };
}

function say(place: HTMLElement | null, text: string, failed = false): void {
  if (place) place.innerHTML = html`<span class="${failed ? 'late' : 'muted'}">${text}</span>`.text;
}

/** Keeps the search or the daily watch on the record, and shows at once what it finds. */
export async function _newsWatchSave(control: HTMLInputElement, kind: 'q' | 'watch'): Promise<void> {
  const { type, id, st = '', fetch: buttonId = '' } = control.dataset;
  if (!type || !id) return;
  const status = document.getElementById(st);
  const change = kind === 'q' ? { newsQuery: control.value.trim() } : { newsWatch: control.checked };
  const answer = await ask(watchNews, { type: type as TableName, id, ...change });
  if (!answer.ok) return say(status, answer.error && answer.error !== noServer ? answer.error : 'Save failed', true);
  const { newsQuery, newsWatch, q } = answer;
  const record = openRecord(type, id);
  if (record) Object.assign(record, { newsQuery, newsWatch });
  const watching = newsWatch ? 'Watching — refreshed daily; new headlines fire your “new headlines” automations' : 'Watch off';
  say(status, kind === 'q' ? `Search saved: ${q}` : watching);
  const button = document.querySelector<HTMLButtonElement>(`#${CSS.escape(buttonId || 'none')}`);
  if (button && (kind === 'q' || (newsWatch && !record?._newsCache?.at))) await on._newsCardFetch(button);
}
