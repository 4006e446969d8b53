import { call, element } from '#core/page/handlers.ts';
import { attributes, html, trusted, type Html } from '#core/page/html.ts';
import { button, chip, empty } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import type { CardContext } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { _zvNoteBucket, type HistoryRow, type RowKind } from '../../shared/row.ts';
import { contextOf, keepHistory } from './cache.ts';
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
  /** All of its rows show, and not only the latest. */
  whole: boolean;
  open: ReadonlySet<string>;
}

function before(record: string): Before {
  const wrap = document.querySelector<HTMLElement>(`[data-ntwrap="${CSS.escape(record)}"]`);
  const open = [...(wrap?.querySelectorAll<HTMLElement>('[data-ntrow]:has([aria-expanded=true])') ?? [])];
  const { ntview = 'all', ntkindsel = '' } = wrap?.dataset ?? {};
  const filtering = wrap?.querySelector<HTMLElement>('[data-ntbar]')?.hidden === false;
  return {
    view: ntview as View,
    kind: ntkindsel,
    filtering,
    open: new Set(open.map(({ dataset }) => dataset['ntrow'] ?? '')),
    whole: wrap?.dataset['ntwhole'] === '1',
  };
}

/** One quick filter for a kind of row. */
function legendChip(kind: RowKind, count: number, chosen: string): Html {
  const { label } = TILES[kind];
  const title = `Show only ${label.toLowerCase()} — click again to show everything`;
  return chip({
    label,
    figure: count,
    on: kind === chosen,
    press: call('_zvNotesKindSet', element, kind),
    more: { 'data-ntkc': kind, title },
  });
}

function filterBar(rows: readonly HistoryRow[], { view, kind, filtering }: Before): Html {
  const counts = Map.groupBy(rows, _zvNoteBucket);
  const one = (value: View, label: string): Html =>
    chip({ label, on: value === view, press: call('_zvNotesViewSet', element, value), more: { 'data-ntv': value } });
  const kinds = (Object.keys(TILES) as RowKind[]).filter((key) => key !== 'ai' && counts.has(key));
  const summaries = counts.get('ai')?.length ?? 0;
  return html`<div class="note-chips" data-ntbar ${!filtering && 'hidden'}>
    ${one('all', 'All')}${one('mine', 'Yours')}${one('team', 'Team')}
    ${summaries > 0 && chip({ label: aiLabel(summaries), icon: 'sparkle', on: _zvNotesShowAi, press: call('_zvNotesAiToggle', element) })}
    ${kinds.map((key) => legendChip(key, counts.get(key)?.length ?? 0, kind))}
  </div>`;
}

const month = localFormat('en', { month: 'long', year: 'numeric' });

function monthHead(time: number): Html {
  const name = month.format(time);
  return html`<h3 data-ntmonth="${name}">${name}</h3>`;
}

/** The history stands in the tallest card of its page. */
const inView = 15;

/** The days of this month speak for themselves; an earlier one has its heading. */
function writeRows(rows: readonly HistoryRow[], { open, whole, filtering }: Before, photos: { [address: string]: string } = {}): Html {
  const monthOf = (time: Date): number => time.getFullYear() * 12 + time.getMonth();
  let shown = monthOf(new Date());
  const lines = rows.map((row) => {
    const time = timeOf(row);
    const isNew = monthOf(new Date(time)) !== shown;
    shown = monthOf(new Date(time));
    return { row, time, isNew };
  });
  const write = ({ row, time, isNew }: (typeof lines)[number]): Html =>
    html`${isNew && monthHead(time)}${writeRow(row, photos, open.has(row.id) ? detailOf(row) : undefined)}`;
  // Filters look at every row, and one that is open must be found again.
  return lateRows(lines, write, whole || filtering ? Infinity : Math.max(inView, rows.findLastIndex(({ id }) => open.has(id)) + 1));
}

/** More than this are drawn when somebody wants to see them, or filters them. */
const latest = 60;

function olderRows(count: number): Html {
  return button({
    label: `Show ${count} older`,
    small: true,
    press: call('_zvNotesShowOlder', element),
    more: { 'data-ntolder': '', class: 'btn small older-rows' },
  });
}

export function drawHistory(context: CardContext): Html {
  const rows = historyOf(context);
  const record = `${context.type}/${context.id}`;
  keepHistory(record, context, rows);
  const stood = before(record);
  const shown = stood.whole ? rows : rows.slice(0, latest);
  const own = {
    class: 'log history',
    'data-ntwrap': record,
    'data-ntview': stood.view,
    'data-ntkindsel': stood.kind,
    'data-ntwhole': stood.whole && '1',
  };
  const first = button({ label: 'Write the first note', small: true, press: call('_zvNoteOpen') });
  const lacks = context.historyLacks && unread(context.historyLacks, 'notes');
  const nothingYet = lacks ? '' : empty({ text: 'Nothing has happened here yet.', action: first });
  // What an AI summed up is hidden until somebody asks for it, and is nothing that happened.
  const isNothing = rows.every((row) => _zvNoteBucket(row) === 'ai');
  const holder = document.createElement('template');
  holder.innerHTML = html`<div${attributes(own)}>
    ${lacks}${rows.length > 0 && filterBar(rows, stood)}${writeRows(shown, stood, context.historyPhotos)}
    ${shown.length < rows.length && olderRows(rows.length - shown.length)}
    ${rows.length > 0 && html`<div data-ntnone hidden>${isNothing ? nothingYet : empty({ text: 'Nothing of this kind.' })}</div>`}
    ${!rows.length && nothingYet}
  </div>`.text;
  _zvNotesApplyFilters(holder.content.firstElementChild as HTMLElement);
  return trusted(holder.innerHTML);
}

/** Draws the rows that were left out of a long history. */
export function _zvNotesShowOlder(inside: Element): void {
  const wrap = inside.closest<HTMLElement>('[data-ntwrap]');
  const context = contextOf(wrap?.dataset['ntwrap'] ?? '');
  if (!wrap || !context) return;
  wrap.dataset['ntwhole'] = '1';
  wrap.outerHTML = drawHistory(context).text;
}
