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
  return text.replaceAll('|', '\\|').replace(/\s+/g, ' ').slice(0, 60);
}
