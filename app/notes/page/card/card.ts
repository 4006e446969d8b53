import { call, element } from '#core/page/handlers.ts';
import { attributes, html, trusted, type Html } from '#core/page/html.ts';
import { button, chip, empty } from '#core/page/kit.ts';
import type { CardContext } from '#core/page/sections.ts';
import { _zvNoteBucket, type HistoryRow, type RowKind } from '../../shared/row.ts';
import { _ceNotesCache, drawnRows } from './cache.ts';
import { detailOf } from './detail.ts';
import { _zvNotesApplyFilters, _zvNotesShowAi, aiLabel, type View } from './filters.ts';
import { historyOf, timeOf } from './history.ts';
import { TILES } from './kinds.ts';
import { writeRow } from './row.ts';

/** How the card stood on screen before it is drawn anew. */
interface Before {
  view: View;
  kind: string;
  filtering: boolean;
  open: ReadonlySet<string>;
}

function before(record: string): Before {
  const wrap = document.querySelector<HTMLElement>(`[data-ntwrap="${CSS.escape(record)}"]`);
  const open = [...(wrap?.querySelectorAll<HTMLElement>('[data-ntrow]:has([aria-expanded=true])') ?? [])];
  const { ntview = 'all', ntkindsel = '' } = wrap?.dataset ?? {};
  const filtering = wrap?.querySelector<HTMLElement>('[data-ntbar]')?.hidden === false;
  return { view: ntview as View, kind: ntkindsel, filtering, open: new Set(open.map(({ dataset }) => dataset['ntrow'] ?? '')) };
}

/** One quick filter for a kind of row. */
function legendChip(kind: RowKind, count: number, chosen: string): Html {
  const { icon, label } = TILES[kind];
  const title = `Show only ${label.toLowerCase()} — click again to show everything`;
  return chip({ label, icon, figure: count, on: kind === chosen, press: call('_zvNotesKindSet', element, kind), more: { 'data-ntkc': kind, title } });
}

function filterBar(rows: readonly HistoryRow[], { view, kind, filtering }: Before): Html {
  const counts = Map.groupBy(rows, _zvNoteBucket);
  const one = (value: View, label: string): Html => chip({ label, on: value === view, press: call('_zvNotesViewSet', element, value), more: { 'data-ntv': value } });
  const kinds = (Object.keys(TILES) as RowKind[]).filter((key) => key !== 'ai' && counts.has(key));
  const summaries = counts.get('ai')?.length ?? 0;
  return html`<div class="chips" data-ntbar ${!filtering && 'hidden'}>
    ${one('all', 'All')}${one('mine', 'Yours')}${one('team', 'Team')}
    ${summaries > 0 && chip({ label: aiLabel(summaries), icon: 'sparkle', on: _zvNotesShowAi, press: call('_zvNotesAiToggle', element) })}
    ${kinds.map((key) => legendChip(key, counts.get(key)?.length ?? 0, kind))}
  </div>`;
}

function monthOf(row: HistoryRow): string {
  return new Date(timeOf(row)).toLocaleDateString('en', { month: 'long', year: 'numeric' });
}

/** The days of this month speak for themselves; an earlier one has its heading. */
function writeRows(rows: readonly HistoryRow[], open: ReadonlySet<string>, photos: { [address: string]: string } = {}): Html[] {
  let month = new Date().toLocaleDateString('en', { month: 'long', year: 'numeric' });
  return rows.map((row) => {
    const isNew = monthOf(row) !== month;
    month = monthOf(row);
    return html`${isNew && html`<h3 data-ntmonth="${month}">${month}</h3>`}${writeRow(row, photos, open.has(row.id) ? detailOf(row) : undefined)}`;
  });
}

export function drawHistory(context: CardContext): Html {
  const rows = historyOf(context);
  for (const row of rows) drawnRows.set(row.id, row);
  for (const note of context.notes ?? []) _ceNotesCache[note.id] = note;
  const record = `${context.type}/${context.id}`;
  const stood = before(record);
  const own = { class: 'log history', 'data-ntwrap': record, 'data-ntview': stood.view, 'data-ntkindsel': stood.kind };
  const first = button({ label: 'Write the first note', small: true, press: call('_zvNoteOpen') });
  const holder = document.createElement('template');
  holder.innerHTML = html`<div${attributes(own)}>
    ${rows.length > 0 && filterBar(rows, stood)}${writeRows(rows, stood.open, context.historyPhotos)}
    ${rows.length > 0 && html`<div data-ntnone hidden>${empty({ text: 'Nothing of this kind.' })}</div>`}
    ${!rows.length && empty({ text: 'Nothing has happened here yet.', action: first })}
  </div>`.text;
  _zvNotesApplyFilters(holder.content.firstElementChild as HTMLElement);
  return trusted(holder.innerHTML);
}
