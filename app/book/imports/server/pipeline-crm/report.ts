export type RecordKind = 'company' | 'contact' | 'opportunity';
export interface FilledField {
  key: string;
  label: string;
  /** The records that got it. */
  count: number;
}
export interface Report {
  ok: boolean;
  error: string;
  dryRun: boolean;
  companies: { read: number; created: number; matched: number; filled: number; skipped: number };
  people: { read: number; created: number; matched: number; filled: number };
  deals: { read: number; created: number; matched: number; skipped: number };
  notes: { read: number; added: number; already: number; noRecord: number; badDate: number; empty: number };
  /** A sentence for each entry that failed. */
  errors: string[];
  fields: { [Kind in RecordKind]: FilledField[] };
  fieldWarnings: string[];
}

export function newReport(dryRun: boolean): Report {
  return {
    ok: true,
    error: '',
    dryRun,
    companies: { read: 0, created: 0, matched: 0, filled: 0, skipped: 0 },
    people: { read: 0, created: 0, matched: 0, filled: 0 },
    deals: { read: 0, created: 0, matched: 0, skipped: 0 },
    notes: { read: 0, added: 0, already: 0, noRecord: 0, badDate: 0, empty: 0 },
    errors: [],
    fields: { company: [], contact: [], opportunity: [] },
    fieldWarnings: [],
  };
}

const kinds = [
  ['companies', 'company'],
  ['people', 'contact'],
  ['deals', 'opportunity'],
] as const;

/** One line that tells the user what a run did, or would do. */
export function summary(report: Report | null): string {
  if (!report) return '';
  const { dryRun, notes, fields } = report;
  const parts = kinds.flatMap(([kind]) => {
    const { read, created, matched } = report[kind];
    return read ? [`${read} ${kind}: ${created} ${dryRun ? 'would be new' : 'new'}${matched ? `, ${matched} already here` : ''}`] : [];
  });
  if (notes.read) {
    const rest: [count: number, words: string][] = [
      [notes.already, 'already here'],
      [notes.noRecord, 'with no record to go on'],
      [notes.badDate, 'with a date that could not be read'],
    ];
    const more = rest.flatMap(([count, words]) => (count ? [`, ${count} ${words}`] : []));
    parts.push(`${notes.read} notes: ${notes.added} ${dryRun ? 'have a record to go on' : 'added'}${more.join('')}`);
  }
  const filled = kinds.flatMap(([kind, type]) => (fields[type].length ? [`${fields[type].length} on ${kind}`] : []));
  if (filled.length) parts.push(`extra fields ${dryRun ? 'that would be filled' : 'filled'}: ${filled.join(', ')}`);
  if (report.fieldWarnings.length) parts.push(report.fieldWarnings.join(' '));
  return parts.join(' · ') || 'Nothing to read.';
}

const titles = [
  ['company', 'Company fields'],
  ['contact', 'People fields'],
  ['opportunity', 'Deal fields'],
] as const;
const mostNamed = 14;

/** The account's own fields by name, so that a preview shows them already. */
export function fieldsLine({ fields }: Report): string {
  return titles
    .flatMap(([type, title]) => {
      const named = fields[type].slice(0, mostNamed).map(({ label, count }) => `${label} (${count.toLocaleString('en-US')})`);
      const others = fields[type].length - named.length;
      return named.length ? [`${title}: ${named.join(', ')}${others ? ` and ${others} more` : ''}.`] : [];
    })
    .join(' ');
}
