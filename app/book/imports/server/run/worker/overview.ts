import type { Database } from 'better-sqlite3';
import { capital } from '#core/shared/capital.ts';
import { host, say } from './link.ts';
import { writeReport, type Section } from './report.ts';

const mostRows = 20;

const parts: { title: string; table: string; field: string; amount?: string }[] = [
  { title: 'Companies by industry', table: 'company', field: 'companyIndustry' },
  { title: 'Companies by state', table: 'company', field: 'companyState' },
  { title: 'People by status', table: 'contact', field: 'status' },
  { title: 'Deals by stage', table: 'opportunity', field: 'stage', amount: 'amount' },
];

async function sectionOf(db: Database, { title, table, field, amount }: (typeof parts)[number]): Promise<Section[]> {
  const sum = amount ? `, cast(total(data ->> '$.${amount}') AS INTEGER)` : '';
  const sql = `SELECT coalesce(nullif(data ->> '$.${field}', ''), '(not given)'), count(*)${sum} FROM "${table}"
    WHERE id NOT IN (SELECT value FROM json_each(?)) GROUP BY 1 ORDER BY 2 DESC LIMIT ${mostRows}`;
  const rows = db
    .prepare(sql)
    .raw()
    .all(JSON.stringify(await host.notOfWork(table))) as (string | number)[][];
  return rows.length
    ? [
        {
          title,
          headings: ['', 'Records', ...(amount ? ['Amount'] : [])],
          rows: rows.map((row) => row.map((cell) => (typeof cell === 'number' ? cell.toLocaleString('en-US') : capital(cell)))),
        },
      ]
    : [];
}

/** Sums up the book: where its accounts are, how its people stand, what its deals are worth. */
export async function overview(db: Database, reportsFolder: string): Promise<void> {
  const sections = (await Promise.all(parts.map((part) => sectionOf(db, part)))).flat();
  if (!sections.length) return say('There are no records to report on yet.');
  say(`Report written: ${writeReport(reportsFolder, 'Overview', sections)}`, 'ok');
}
