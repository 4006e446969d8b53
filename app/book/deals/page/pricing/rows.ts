import { ask } from '#core/page/ask.ts';
import { download } from '#core/page/download.ts';
import { on } from '#core/page/handlers.ts';
import { counted } from '#core/shared/counted.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { systemMark, toCsv } from '#book/records/shared/sheet-files.ts';
import { headingOf } from '../../shared/metric-lines.ts';
import { type AnsweredBy, type DealMetrics, dealMetrics, productMetrics } from '../../shared/pricing-routes.ts';

export interface MetricRows {
  title: string;
  columns: string[];
  rows: string[][];
}

export const answerInputs = (): HTMLInputElement[] => [...document.querySelectorAll<HTMLInputElement>('.pmOppVal')];

/** What stands in the lines of a deal's card, by its question. */
export function answersIn(inputs: readonly HTMLInputElement[]): { [metric: string]: string } {
  return Object.fromEntries(inputs.map(({ dataset, value }) => [dataset['k'] ?? '', value]));
}

/** A deal's questions. The answers to those that were reworded since, or whose product was taken off the deal, come last. */
export function questionsOf({ fields, values }: DealMetrics): string[] {
  const left = Object.keys(values).filter((metric) => values[metric] && !fields.includes(metric));
  return left.length ? [...fields, '## No longer asked', ...left] : fields;
}

function underHeadings<Row>(lines: readonly string[], write: (section: string, metric: string) => Row): Row[] {
  let section = '';
  return lines.flatMap((line) => {
    const heading = headingOf(line);
    if (heading === undefined) return [write(section, line)];
    section = heading;
    return [];
  });
}

function answererOf({ source = '', who = '', at = '' }: Partial<AnsweredBy> = {}): string[] {
  return [source === 'zone' ? 'buyer, in the zone' : source || 'you', who, _cfDayOf(at)];
}

/** The metrics of a product, or of a deal with its answers as they stand on screen. */
export async function _pmRows(type: string, id: string): Promise<MetricRows | undefined> {
  if (type === 'product') {
    const answer = await ask(productMetrics, { productId: id });
    if (!answer.ok) return undefined;
    return {
      title: answer.product.name || 'product',
      columns: ['Section', 'Metric'],
      rows: underHeadings(answer.metrics, (section, metric) => [section, metric]),
    };
  }
  const answer = await ask(dealMetrics, { opportunityId: id });
  if (!answer.ok) return undefined;
  const typed = answersIn(answerInputs());
  const rows = underHeadings(questionsOf(answer), (section, metric) => {
    const saved = answer.values[metric] ?? '';
    const value = typed[metric] ?? saved;
    const by = value === saved ? answer.valuesMeta[metric] : undefined;
    return [section, metric, value, ...(value ? answererOf(by) : ['', '', ''])];
  });
  return { title: answer.opportunity.name || 'opportunity', columns: ['Section', 'Metric', 'Value', 'Source', 'Filled by', 'When'], rows };
}

export function fileNameOf(title: string): string {
  const slug = title
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '')
    .toLowerCase()
    .slice(0, 60);
  return `${['pricing-metrics', slug].filter(Boolean).join('-')}.csv`;
}

/** Saves the metrics as a file for spreadsheets. */
export async function _pmExport(type: string, id: string): Promise<void> {
  const found = await _pmRows(type, id);
  if (!found?.rows.length)
    return void on.showToast({ kind: 'info', title: 'Nothing to export yet', msg: 'Define the metrics on the product first.' });
  const name = fileNameOf(found.title);
  try {
    const text = toCsv({ name, headings: found.columns, rows: found.rows }, systemMark());
    if (!(await download(name, new Blob([text], { type: 'text/csv;charset=utf-8' })))) return;
    on.showToast({ kind: 'success', title: `Exported ${counted(found.rows.length, 'metric')}`, msg: name });
  } catch (error) {
    on.showToast({ kind: 'error', title: 'Could not export', msg: error instanceof Error ? error.message : String(error) });
  }
}

/** Copies the metrics so that they paste as columns into a sheet, and as a table into a mail. */
export async function _pmCopy(type: string, id: string): Promise<void> {
  const found = await _pmRows(type, id);
  if (!found?.rows.length) return void on.showToast({ kind: 'info', title: 'Nothing to copy yet' });
  try {
    await navigator.clipboard.writeText([found.columns, ...found.rows].map((row) => row.join('\t')).join('\n'));
    on.showToast({
      kind: 'success',
      title: `Copied ${counted(found.rows.length, 'metric')}`,
      msg: 'Paste into a spreadsheet or an email.',
    });
  } catch (error) {
    on.showToast({ kind: 'error', title: 'Could not copy', msg: error instanceof Error ? error.message : String(error) });
  }
}
