import { ask, noServer } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, figure, iconButton, row, tryAgain } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { capital } from '#core/shared/capital.ts';
import { counted } from '#core/shared/counted.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { cellText, sourceWords, yesOrNo } from '#book/records/shared/cell-value.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { withoutValue } from '#insight/reports/shared/report-values.ts';
import { queryRecords, type QueryAnswer } from '../../shared/query.ts';
import type { SummaryCard } from '../../shared/summary-page.ts';
import { _spRenderAi } from './ai.ts';
import { followed } from './followed.ts';
import { _spFmtNum, _spThousands, isMoney } from './numbers.ts';
import { _spMeta, _spTypeLabel } from './state.ts';

const longestCell = 80;
const inferred = 5;

export function _spCardHead({ id, title, query }: SummaryCard): Html {
  const filters = query?.filters?.length ?? 0;
  const about = [query?.type && _spTypeLabel(query.type), filters && counted(filters, 'filter')].filter(Boolean).join(' · ');
  return html`<header>
    <h2 class="cut">${title || 'Query'}</h2><span class="muted cut">${about}</span><span class="grow"></span>
    ${button({ label: 'Edit', small: true, press: call('_spEditCard', id) })}
    ${iconButton({ label: 'Remove this card', icon: 'close', small: true, press: call('_spRemoveCard', id) })}
  </header>`;
}

export function _spColLabel(type: string, key: string): string {
  return _spMeta.fields[type]?.find((field) => field.key === key)?.label ?? labelOf(key);
}

const names = /^(companyName|name|fullName|firstName|title|subject)$/;
const bookkeeping = /^_|^(created|updated)|(^i|I)ds?$|^syncedFrom/;

/** The first few fields that tell something of these records, their name before the others. */
export function _spInferCols(rows: readonly AnyRecord[]): string[] {
  const keys = new Set(
    rows.slice(0, 50).flatMap((record) =>
      Object.entries(record)
        .filter(([key, value]) => !bookkeeping.test(key) && typeof value !== 'object' && value !== '')
        .map(([key]) => key),
    ),
  );
  return [...keys].toSorted((a, b) => Number(names.test(b)) - Number(names.test(a))).slice(0, inferred);
}

function _spCellLink(type: string, id: string, text: string): Html {
  return html`<button type="button" class="sp-link" onclick="${call('_openEntityPage', type, id)}">${text || '—'}</button>`;
}

const isDay = (value: unknown): boolean => /^\d{4}-\d{2}-\d{2}(T|$)/.test(cellText(value));
/** The fields in which the app keeps keys of its own, in the words of the lists. */
const inWords: { readonly [key: string]: (text: string) => string } = { status: capital, source: sourceWords };

/** A value as it is read: money, days and ticks as such. */
function factOf(key: string, value: unknown): string {
  if (typeof value === 'boolean') return yesOrNo(value);
  const text = cellText(value);
  if (isMoney(key) && text && Number.isFinite(Number(text))) return _spFmtNum(text, undefined, key);
  if (isDay(text)) return nearDay(text);
  return Object.hasOwn(inWords, key) ? inWords[key]!(text) : text;
}

export function _spTableHtml(rows: readonly AnyRecord[], columns: readonly string[], type: string): Html {
  if (!rows.length) return empty({ text: 'No matching records.' });
  // A sum of money reads as one; other numbers may be years or codes.
  const isFigure = (key: string): boolean =>
    isMoney(key) && rows.every((record) => isMissing(record[key]) || Number.isFinite(Number(record[key])));
  const cell = (record: AnyRecord, key: string, at: number): Html => {
    const whole = factOf(key, record[key]);
    const text = whole.length > longestCell ? `${whole.slice(0, longestCell)}…` : whole;
    if (!at) return html`<td>${_spCellLink(type, record.id, text)}</td>`;
    return html`<td class="${isFigure(key) && 'r'}">${isFigure(key) || isDay(record[key]) ? figure(text) : text}</td>`;
  };
  return html`<table class="sp-table">
    <thead><tr>${columns.map((key) => html`<th class="${isFigure(key) && 'r'}">${_spColLabel(type, key)}</th>`)}</tr></thead>
    <tbody>${rows.map((record) => html`<tr>${columns.map((key, at) => cell(record, key, at))}</tr>`)}</tbody>
  </table>`;
}

const isMissing = (value: unknown): boolean => value === undefined || value === null;

export function _spListHtml(rows: readonly AnyRecord[], columns: readonly string[], type: string): Html {
  if (!rows.length) return empty({ text: 'No matching records.' });
  // The two names of a person are one title.
  const inTitle = columns[0] === 'firstName' && columns[1] === 'lastName' ? 2 : 1;
  return html`${rows.map((record) => {
    const told = columns.map((key) => (isMissing(record[key]) ? '' : factOf(key, record[key])));
    const title = told.slice(0, inTitle).filter(Boolean).join(' ') || '(untitled)';
    const facts = told.flatMap((text, at) => (at >= inTitle && text ? `${_spColLabel(type, columns[at]!)}: ${text}` : []));
    return row({ title, detail: facts.join(' · '), press: call('_openEntityPage', type, record.id) });
  })}`;
}

export function _spMetricHtml({ metric = {}, query }: SummaryCard, { aggregate, count }: Pick<QueryAnswer, 'aggregate' | 'count'>): Html {
  const { agg = 'count', format, field = '' } = metric;
  const value = aggregate?.value ?? 0;
  const shown = agg === 'count' ? _spThousands(value) : _spFmtNum(value, format, field);
  const records = counted(count, 'record') + (agg === 'avg' && aggregate ? withoutValue(count - aggregate.of) : '');
  const about = [agg !== 'count' && `${agg} of ${_spColLabel(query?.type ?? '', field)}`, records].filter(Boolean);
  return html`<p class="sp-metric num">${shown}</p><p class="muted sp-about">${about.join(' · ')}</p>`;
}

/** The latest run of each card's body: the answer to an earlier one is dropped. */
const latest = new WeakMap<HTMLElement, object>();

/** Asks for what a card shows, and fills its body. */
export async function _spRunCard(card: SummaryCard, body: HTMLElement, element: HTMLElement): Promise<void> {
  const { kind, query, metric = {} } = card;
  const show = (content: Html): void => void rewrite(body, content);
  if (!query?.type) return show(empty({ text: 'Not configured.' }));
  if (_spMeta.types.length && !_spMeta.types.some((one) => one.type === query.type))
    return show(empty({ text: 'The records that this card was about are no more: their type was deleted.' }));
  if (!followed.includes(query.type)) followed.push(query.type);
  if (kind === 'ai') return _spRenderAi(card, body);

  const run = {};
  latest.set(body, run);
  const { type, filters = [], match = 'all', sort = null, limit = 50, fields = [], mode } = query;
  const asked =
    kind === 'metric' ? { limit: 0, aggregate: { agg: metric.agg ?? 'count', field: metric.field ?? '' } } : { sort, limit, fields };
  const answer = await ask(queryRecords, { type, filters, match, ...asked });
  if (latest.get(body) !== run) return;
  if (!answer.ok) {
    const text = answer.error === noServer ? 'Query failed.' : 'Query error.';
    return show(empty({ text, action: tryAgain(call('_spCardAgain', card.id)), alert: true }));
  }
  if (kind === 'metric') return show(_spMetricHtml(card, answer));
  const title = element.querySelector('h2');
  if (title) rewrite(title, html`${card.title || 'Query'} <small>${figure(`${answer.count} of ${answer.total}`, 'muted')}</small>`);
  const columns = fields.length ? fields : _spInferCols(answer.rows);
  show((mode === 'list' ? _spListHtml : _spTableHtml)(answer.rows, columns, type));
}

export function _spRenderCard(card: SummaryCard, element: HTMLElement): void {
  element.innerHTML = html`${_spCardHead(card)}<div class="card-body sp-card-body" tabindex="0"></div>`.text;
  void _spRunCard(card, element.querySelector<HTMLElement>('.sp-card-body')!, element);
}
