import type { IncomingMessage } from 'node:http';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { mostRows } from '#core/server/csv.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { readBody } from '#core/server/http/body.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse, Reply, storedJson } from '#core/server/reply.ts';
import { readTableFile } from '#core/server/table-file.ts';
import { customTypes, fieldFormats, refsByName } from '#book/records/server/door.ts';
import { isProtected } from '#book/records/shared/columns.ts';
import { nameOfSite } from '#book/records/shared/website.ts';
import type { ImportItem, ImportSummary } from '../../shared/import-log.ts';
import { importDefinition } from '../../shared/import-definition.ts';
import { readTable, saveUpload, type Upload, type Uploaded } from '../../shared/upload.ts';
import { importLog, importProgress, type Row } from '../door.ts';
import { recordType } from '#core/server/record-type.ts';
import { rowReader, saysNothing } from '../../shared/read-rows.ts';
import { takeRows } from './take-rows.ts';

const largestFile = 200 * 1024 * 1024;

export const answerUpload: Answered[] = [
  answer(
    readTable,
    { name: z.string(), whole: z.coerce.number().pipe(z.literal(1)).optional() },
    async ({ name, whole }, _, { req }) => {
      const file = await readBody(req, largestFile);
      if (file instanceof Reply) return file;
      return readTableFile(file, name, whole ? Infinity : mostRows).then(
        (json) => storedJson([json]),
        (error: Error) => refuse(400, error.message),
      );
    },
    { rawBody: true },
  ),

  answer(
    saveUpload,
    { type: recordType, source: z.string(), total: z.coerce.number(), fill: z.coerce.number().pipe(z.literal(1)).optional() },
    async (upload, app, { req }) => {
      const { importStart, importEnd, importProgress: now } = app.use(importProgress);
      if (now().running) return refuse(409, 'Another import is running. Start this one when it is done.');
      importStart(upload.total);
      try {
        return await save(app, upload, await readRows(req, upload.type));
      } catch (error) {
        if (error instanceof SyntaxError) return refuse(400, 'Each line must hold one record as JSON.');
        throw error;
      } finally {
        importEnd();
      }
    },
    { rawBody: true },
  ),
];

async function save(app: App, { type, source, fill }: Upload, sent: Row[]): Promise<Uploaded | Reply> {
  const { matchKey } = importDefinition(type, app.use(customTypes).all().get(type));
  const read = rowReader(sent, { type, matchKey, kindOf: (field) => app.use(fieldFormats).valueKind(type, field) });
  const rows: Row[] = [];
  const leftOut: ImportItem[] = [];
  const doubts: Uploaded['doubts'] = {};
  await eachInSteps(sent, (given) => {
    const { row, doubts: own } = read(given);
    if (row) rows.push(row);
    else leftOut.push({ outcome: 'failed', name: Object.values(given).slice(0, 3).join(', '), error: 'No name, so it was left out' });
    for (const { kind } of own) doubts[kind] = (doubts[kind] ?? 0) + 1;
  });
  if (sent.length && !rows.length)
    return refuse(400, 'None of the rows has a name, so all were left out. Choose the column that names them.');
  app.store.ensureTable(type);
  const { summary, items, ids } = await takeRows(
    app,
    { type, matchKey, rows, onFile: fill ? 'fill' : 'update' },
    app.use(importProgress).importTick,
  );
  await app.use(refsByName)(type, ids);
  for (const follow of app.gather('afterImport')) await follow(type, ids, app);
  const reason = items[0]?.error;
  if (reason && summary.failed === items.length) return refuse(500, reason);
  const logId = await app.use(importLog)._recordImportLog({
    kind: 'upload',
    source,
    label: source,
    entityType: type,
    summary: { ...summary, failed: summary.failed + leftOut.length, total: sent.length },
    items: [...leftOut, ...rarestFirst(items, summary)],
  });
  app.log(
    `[import] ${source}: ${summary.created} ${type} created, ${summary.updated} updated, ${summary.duplicate} already here, ${summary.failed} failed`,
  );
  return { ok: true, summary, logId, doubts, ...(type === 'contact' && { withoutAccount: withoutAccount(app, ids) }) };
}

/** The history keeps the first ones only, and looked for are those that failed, and the nine of a thousand that fared otherwise than the rest. */
function rarestFirst(items: readonly ImportItem[], summary: ImportSummary): ImportItem[] {
  const rank = ({ outcome }: ImportItem): number => (outcome === 'failed' ? 0 : summary[outcome]);
  return items.toSorted((a, b) => rank(a) - rank(b));
}

/** Those who name a company, and stand on none. */
function withoutAccount({ store }: App, people: readonly string[]): number {
  const found = store.findLiteIds('contact', ['company', 'companyId', 'partnerId'], people);
  return found.filter(({ company, companyId, partnerId }) => company && !companyId && !partnerId).length;
}

async function readRows(req: IncomingMessage, type: string): Promise<Row[]> {
  const rows: Row[] = [];
  const line: string[] = [];
  let fault: unknown;
  const take = (): void => {
    try {
      if (!fault) rows.push(readRow(line.join(''), type));
    } catch (error) {
      // Whoever is still sending hears of it only when all of it was taken.
      fault = error;
    }
    line.length = 0;
  };
  for await (const piece of req.setEncoding('utf8') as AsyncIterable<string>) {
    const [end = '', ...starts] = piece.split('\n');
    line.push(end);
    for (const start of starts) {
      take();
      line.push(start);
    }
  }
  take();
  if (fault) throw fault;
  return rows.filter((row) => Object.keys(row).length > 0);
}

/** A row brings no id and nothing else that the app itself keeps; a company without a name is called after its site. */
function readRow(line: string, type: string): Row {
  const fields = Object.entries(Object(JSON.parse(line || '{}'))).filter(
    ([field, value]) => typeof value === 'string' && value.trim() && !saysNothing(value) && !isProtected(field),
  );
  // SQLite's text functions stop at a null character; and a narrow column may cut a name into lines.
  const textOf = (field: string, value: string): string =>
    /name$|^company$/i.test(field) ? value.replace(/[\s\0]+/g, ' ') : value.replaceAll('\0', '');
  const row = Object.fromEntries(fields.map(([field, value]) => [field, textOf(field, String(value))]));
  const { companyUrl = '', companyName = type === 'company' && companyUrl && nameOfSite(companyUrl) } = row;
  return companyName ? { ...row, companyName } : row;
}
