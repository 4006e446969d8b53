import { cellText } from '#book/records/shared/cell-value.ts';

export interface ReportTable {
  records: readonly { readonly [field: string]: unknown }[];
  fields: readonly string[];
}

const mostColumns = 8;

/** A report as the chat shows it: its filled columns and first rows. */
export function _rptMarkdown({ records, fields }: ReportTable, chosen: readonly string[] = fields, max = 40): string {
  if (!records.length) return '(no rows)';
  const isFilled = (field: string): boolean => records.some((record) => (record[field] ?? '') !== '');
  const columns = chosen.filter(isFilled).slice(0, mostColumns);
  const lines = [
    columns,
    columns.map(() => '---'),
    ...records.slice(0, max).map((record) => columns.map((field) => cellOf(record[field]))),
  ];
  const left = records.length - max;
  return [...lines.map((cells) => `| ${cells.join(' | ')} |`), ...(left > 0 ? [`… ${left} more rows in the Reports page.`] : [])].join(
    '\n',
  );
}

function cellOf(value: unknown): string {
  const text = value && typeof value === 'object' ? JSON.stringify(value) : String(value ?? '');
  return text
    .replaceAll('|', '\\|')
    .replace(/\s+/g, ' ')
    .slice(0, 60)
    .replace(/[\ud800-\udbff]$/, '');
}

/** Every row of a report, under its labels where there is one for each column. */
export function reportTable({ records, fields }: ReportTable, labels: readonly string[] = []): string {
  const line = (cells: readonly string[]): string => `| ${cells.join(' | ')} |`;
  const guarded = (value: unknown): string => cellText(value).replaceAll('\\', '\\\\').replaceAll('|', '\\|').replace(/\s+/g, ' ');
  const heads = labels.length === fields.length ? labels : fields;
  const rows = records.map((record) => line(fields.map((field) => guarded(record[field]))));
  return [line(heads.map(guarded)), line(fields.map(() => '---')), ...rows].join('\n');
}
