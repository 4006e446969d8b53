import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { newId, type AnyRecord } from '#core/shared/records.ts';
import { ai } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import { headingOf, _pmLines } from '#book/deals/shared/metric-lines.ts';
import { rows as recordRows } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { _resolveEntityType } from '#book/records/shared/entity-type.ts';
import { type NewNames, newNameOf } from '#book/records/shared/new-names.ts';
import {
  aggregates,
  deleteReport,
  describeReport,
  reportFields,
  runReport,
  savedReports,
  saveReport,
  type ReportSpec,
  type SpecReport,
} from '../../shared/report-spec.ts';
import { inDays, moneyOf, readRows, workRows } from '../reports/data-report.ts';
import { _rptSchema, _rptSchemaLines } from '../reports/schema.ts';
import { _reportRun } from './run.ts';

/** Every question that a quote for some product needs answered, each once: deals hold the answers. */
export function _pmAllMetricNames({ store }: App): string[] {
  const names = new Map<string, string>();
  for (const line of store.getAll('product').flatMap(_pmLines)) {
    const known = line.toLowerCase();
    if (headingOf(line) === undefined && !names.has(known)) names.set(known, line);
  }
  return [...names.values()];
}

/** The record types that a spec may report on, each with all that it may name. */
function fieldsByType(app: App): { [type: string]: string[] } {
  const withMetrics = (type: string, fields: string[]): string[] =>
    type === 'opportunity' ? [...new Set([...fields, ..._pmAllMetricNames(app)])] : fields;
  return Object.fromEntries(_rptSchema(app).map(({ type, fields }) => [type, withMetrics(type, fields)]));
}

const withCompany = new Set(['contact', 'opportunity', 'lead']);

async function run(app: App, spec: ReportSpec): Promise<SpecReport> {
  const { entity, fields, filters, groupBy, agg, sort } = spec;
  const named = new Set([...fields, ...filters.map(({ field }) => field), groupBy, agg.field, sort?.field ?? ''].filter(Boolean));
  const ofCompany = [...named].filter((field) => withCompany.has(entity) && field.startsWith('company.'));
  const own = [...named].filter((field) => !ofCompany.includes(field));
  const rows = await workRows(app, { entityType: entity, fields: own });
  if (entity === 'opportunity') await addMetrics(app, rows, [...named]);
  const companies = ofCompany.length
    ? await readRows(app, { entityType: 'company', fields: ofCompany.map((field) => field.slice('company.'.length)) })
    : [];
  const found = await _reportRun(
    { ...spec, filters: filters.map((filter) => inDays(app, filter)) },
    rows,
    new Map(companies.map((company) => [company.id, company])),
  );
  return { ...found, money: moneyOf(app, entity, [...fields, agg.field]) };
}

/** Deals hold what a quote needs in one field, by the question. */
async function addMetrics(app: App, rows: AnyRecord[], named: readonly string[]): Promise<void> {
  const known = new Set(_pmAllMetricNames(app));
  const metrics = named.filter((field) => known.has(field));
  if (!metrics.length) return;
  const byId = new Map(rows.map((row) => [row.id, row]));
  for (const { id, pricingValues } of await app.use(recordRows).read('opportunity', ['pricingValues'])) {
    const [row, values] = [byId.get(id), pricingValues as { [metric: string]: string } | undefined];
    for (const metric of row && values ? metrics : []) row![metric] ??= values![metric];
  }
}

/** What a filter understands as days that move on. */
const timesInWords = ['today', 'this week', 'this month', 'this quarter', 'last 30 days'];

const system = (lines: readonly string[], metrics: readonly string[], today: string): string =>
  `You turn a sentence into the description of a report on a sales book. Answer with one JSON object and nothing else:
{"entity": the record type, "fields": [its columns], "filters": [{"field", "op", "value"}], "groupBy": a field or "", "agg": {"op": one of ${aggregates.join(', ')}, "field"}, "sort": {"field", "dir": "asc" or "desc"} or null, "limit": at most this many rows}.
"op" of a filter is eq, ne, contains, gt, gte, lt, lte, empty, nonempty, in or notin; the value of in and notin is a list with commas. Days are written YYYY-MM-DD; today is ${today}. The report is kept and run again later, so days that count from today are named in words, with eq: ${timesInWords.join(', ')}.
Name only fields that stand here, letter by letter. "company." and a field of company is one of the row's company, for contact, opportunity and lead.
${lines.join('\n')}${metrics.length ? `\nopportunity also has: ${metrics.join(', ')}` : ''}`;

const spec = z.object({
  entity: z.string(),
  fields: z.array(z.string()).min(1).max(100),
  filters: z.array(z.object({ field: z.string(), op: z.string().optional(), value: z.unknown().optional() })).max(100),
  groupBy: z.string(),
  agg: z.object({ op: z.string(), field: z.string() }),
  sort: z.object({ field: z.string(), dir: z.string().optional() }).nullable(),
  limit: z.number().int().positive(),
});

/** Saved reports on records of this type go on when its fields get other names. */
export async function followFieldNames({ store }: App, type: string, names: NewNames): Promise<void> {
  const named = <Of extends { field: string }>(one: Of): Of => ({ ...one, field: newNameOf(names, one.field) });
  for (const { id, spec: saved } of store.getAll('saved_report')) {
    if (saved?.entity !== type) continue;
    const { fields, filters, groupBy, agg, sort } = saved;
    const own = { fields: fields.map((field) => newNameOf(names, field)), filters: filters.map(named), sort: sort && named(sort) };
    await store.patch('saved_report', id, { spec: { ...saved, ...own, groupBy: newNameOf(names, groupBy), agg: named(agg) } });
  }
}

export const answerSpecs: Answered[] = [
  answer(reportFields, {}, (_, app) => ({ ok: true, types: fieldsByType(app) })),
  answer(runReport, { spec }, async ({ spec: asked }, app) => {
    if (!_rptSchema(app).some(({ type }) => type === asked.entity)) return refuse(400, `There is no record type named "${asked.entity}".`);
    return { ok: true, ...(await run(app, asked)) };
  }),
  answer(describeReport, { prompt: z.string().trim().min(1) }, async ({ prompt }, app) => {
    const today = localDay(new Date(app.now()));
    const said = await app.use(ai)._aiGen({
      task: 'extract',
      kind: 'json',
      feature: 'a report from a sentence',
      system: system(_rptSchemaLines(_rptSchema(app)), _pmAllMetricNames(app), today),
      prompt,
      maxTokens: 800,
    });
    if (!said.ok) return { ok: false, error: said.error };
    const written = answerObject(said.text);
    if (!written) return { ok: false, error: 'The AI’s answer could not be read.' };
    const spec = Object(written['spec'] ?? written) as { entity?: unknown };
    // Some say "deals" for the type, as people do.
    const types = _rptSchema(app).map(({ type }) => type);
    const entity = types.find((type) => type === spec.entity) ?? _resolveEntityType(String(spec.entity ?? ''), types) ?? spec.entity;
    return { ok: true, spec: { ...spec, entity } };
  }),
  answer(savedReports, {}, (_, { store }) => ({
    ok: true,
    // The page shows the first few, and whoever saves one looks for it there.
    records: store.getAll('saved_report').toSorted((a, b) => (b.createdAt ?? '').localeCompare(a.createdAt ?? '')),
  })),
  answer(saveReport, { record: z.object({ name: z.string().trim().min(1), spec }) }, async ({ record }, { store }) => {
    const { id } = await store.put('saved_report', { ...record, id: newId('Report-') });
    return { ok: true, id };
  }),
  answer(deleteReport, { id: z.string() }, async ({ id }, { store }) => {
    await store.remove('saved_report', id);
    return { ok: true };
  }),
];
