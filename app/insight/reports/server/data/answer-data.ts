import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered, type Shape } from '#core/server/feature.ts';
import { disposition, safeFileName } from '#core/server/file-names.ts';
import { replyOnce } from '#core/server/list-reply.ts';
import { refuse, Reply, type Body } from '#core/server/reply.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { ai } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import { pdfPrinter } from '#book/documents/server/door.ts';
import { workbookFile } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { csvMarks, csvPieces, type Sheet } from '#book/records/shared/sheet-files.ts';
import { accountPdf } from '../../shared/activity.ts';
import {
  buildReport,
  reportCsv,
  reportMd,
  reportPdf,
  reportSchema,
  reportXlsx,
  runDataReport,
  sharedReport,
  shareReport,
  shareReportHtml,
  type BuiltReport,
  type DataReportSpec,
  type ReportFile,
  type ReportForm,
} from '../../shared/data-report.ts';
import { dataReportPage, headingOfField } from '../../shared/report-document.ts';
import { reportTable } from '../../shared/report-markdown.ts';
import { readFilter, type ReportFilter } from '../../shared/report-values.ts';
import { _dataReportRun } from '../reports/data-report.ts';
import { _rptSchema, _rptSchemaLines } from '../reports/schema.ts';
import { keepPage, openPage } from './shared-pages.ts';

/** A report holds every row, so what a window sends back of it may be large. */
const large = { maxBytes: 200 * 1024 * 1024 };

const plain = z.union([z.string(), z.number(), z.boolean(), z.null()]);
export const filters = z.record(
  z.string(),
  z.union([plain, z.object({ op: z.string(), value: z.unknown().optional() })]),
) as unknown as z.ZodType<{ [field: string]: ReportFilter }>;
const text = z.string().optional();
const days = z.number().int().min(0).max(36_500).optional();
const report = {
  entityType: z.string().refine(isTableName, 'There is no such record type.'),
  fields: z.array(z.string()).min(1).max(200).optional(),
  filters: filters.optional(),
  groupBy: z.string().nullish(),
  sortBy: z.string().nullish(),
  sortDir: text,
  days,
  futureDays: days,
  dateField: text,
} as Shape<DataReportSpec>;

function file(name: string, type: string, body: Body): Reply {
  return new Reply(200, { 'content-type': type, 'content-disposition': disposition('attachment', name) }, body);
}

async function sheetOf(app: App, { title, ...spec }: ReportFile): Promise<Sheet & { records: AnyRecord[]; fields: string[] }> {
  const { records, fields } = await _dataReportRun(app, spec);
  const rows = records.map((record) => fields.map((field) => record[field]));
  return { name: safeFileName(title || 'Report'), headings: fields.map(headingOfField), rows, records, fields };
}

async function printed({ html, filename }: { html: string; filename: string }, { log, use }: App): Promise<Reply> {
  try {
    const pdf = await use(pdfPrinter).htmlToPdfBuffer(html);
    return file(`${safeFileName(filename.replace(/\.pdf$/i, '') || 'Report')}.pdf`, 'application/pdf', pdf);
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    log(`[reports] no PDF: ${reason}`);
    return refuse(500, reason);
  }
}
const document = { html: z.string().min(1), filename: z.string() };

const system = (lines: readonly string[], kits: readonly string[], today: string): string =>
  `You fill in the form of a report on a sales book from a sentence. Answer with one JSON object and nothing else:
{"config": {"reportStyle": "activity" for a report on which contacts were e-mailed and what came of it, else "data", "entity": the record type, "title", "fields": [the columns], "filters": {a field: {"op", "value"}}, "groupBy": a field or null, "sortBy": a field or null, "sortDir": "asc" or "desc", "days": whole days back or 0, "futureDays": whole days ahead or 0, "dateField": the date that the days are about or "", "brandId", "format": "pdf", "csv", "xlsx", "md" or "preview"}, "explanation": one short sentence on what the report shows}.
"op" is contains, eq, ne, in (one of several, with commas between), exists, empty, gt or lt. A range is asked for with eq and both its ends, as in 2026-10-01..2026-12-31 or 1000..5000. Days are written YYYY-MM-DD; today is ${today}. An activity report may filter by nam, company, status, jobTitle, emailCount, lastEmail and outcome (Call ✓, Opp ✓, Replied, Active).
Name only fields that stand here, letter by letter.
${lines.join('\n')}
Brand kits, by id: ${kits.join(', ') || 'none'}. Use "" unless the sentence names one.`;

const form = {
  entity: z.string(),
  title: z.string(),
  fields: z.array(z.string()),
  filters,
  groupBy: z.string().nullable(),
  sortBy: z.string().nullable(),
  sortDir: z.string(),
  brandId: z.string(),
} as Shape<ReportForm>;
const records = z.array(z.looseObject({ id: z.string() })) as unknown as z.ZodType<AnyRecord[]>;
const groups = z.array(z.object({ key: z.string(), count: z.number() }));

export const answerDataReports: Answered[] = [
  answer(reportSchema, {}, (_, app) => ({ ok: true, types: _rptSchema(app) })),
  answer(runDataReport, report, (spec, app, asked) => {
    // It may name fields of any record, and what is counted of mails and calls.
    const version = [app.store.version(), app.config.version(), localDay(new Date(app.now()))].join('.');
    return replyOnce(asked, version, async () => ({ ok: true, ...(await _dataReportRun(app, spec)) }));
  }),
  answer(reportCsv, { ...report, title: text, mark: z.enum(csvMarks).optional() }, async ({ mark, ...asked }, app) => {
    const sheet = await sheetOf(app, asked);
    return file(`${sheet.name}.csv`, 'text/csv; charset=utf-8', csvPieces(sheet, mark));
  }),
  answer(reportXlsx, { ...report, title: text }, async (asked, app) => {
    const sheet = await sheetOf(app, asked);
    return file(`${sheet.name}.xlsx`, 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', await workbookFile(sheet));
  }),
  answer(reportMd, { ...report, title: text }, async (asked, app) => {
    const sheet = await sheetOf(app, asked);
    return file(`${sheet.name}.md`, 'text/markdown; charset=utf-8', reportTable(sheet, sheet.headings));
  }),
  answer(reportPdf, document, printed, large),
  answer(accountPdf, document, printed, large),
  answer(
    buildReport,
    { query: z.string().trim().min(1), brandKits: z.array(z.object({ id: z.string(), name: text })) },
    async ({ query, brandKits }, app) => {
      const kits = brandKits.map(({ id, name }) => `${id} (${name})`);
      const said = await app.use(ai)._aiGen({
        task: 'extract',
        kind: 'json',
        feature: 'a data report from a sentence',
        system: system(_rptSchemaLines(_rptSchema(app)), kits, localDay(new Date(app.now()))),
        prompt: query,
        maxTokens: 900,
      });
      if (!said.ok) return { ok: false, error: said.error };
      const { config, explanation = '' } = answerObject(said.text) ?? {};
      if (!config || typeof config !== 'object') return { ok: false, error: 'The AI’s answer could not be read.' };
      // Models write null for what the sentence doesn't ask for.
      const named = Object.fromEntries(Object.entries(config).filter(([, value]) => value !== null)) as BuiltReport;
      const tests = Object.entries(named.filters ?? {}).map(([field, filter]) => [field, readFilter(filter)]);
      return { ok: true, config: { ...named, filters: Object.fromEntries(tests) }, explanation: String(explanation) };
    },
  ),
  answer(
    shareReport,
    { ...form, records, groups, money: z.array(z.string()).optional() },
    async ({ brandId, ...shown }, app) => {
      const brand = (brandId && app.store.get('brand', brandId)) || undefined;
      return { ok: true, url: await keepPage(app, dataReportPage({ ...shown, brand })) };
    },
    large,
  ),
  answer(
    shareReportHtml,
    { html: z.string().min(1), title: z.string() },
    async ({ html }, app) => ({ ok: true, url: await keepPage(app, html) }),
    large,
  ),
  answer(sharedReport, { token: z.string() }, ({ token }, app) => openPage(app, token), { admits: () => true }),
];
