import { createReadStream } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { disposition, safeFileName } from '#core/server/file-names.ts';
import { insideFolder } from '#core/server/inside-folder.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { type AnyRecord, isTableName, newId, tableName } from '#core/shared/records.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { _zvIsImageDoc, kindOf, pictureType } from '#book/documents/shared/file-kind.ts';
import { receipts } from '#book/records/server/door.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { readDay } from '#book/records/shared/read-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { whyUnread } from '#book/records/shared/typed-field.ts';
import { otherMoney } from '#mail/filing/shared/money-in-mail.ts';
import { listReceipts, receiptFile, updateReceipt, uploadReceipt, type NewReceipt, type Receipt } from '../shared/receipt.ts';
import { inMode } from './commerce/briefs.ts';

const table = tableName('mail_receipt');
const inOtherMoney = new RegExp(`${otherMoney}|\\bkr\\b`, 'i');
const largestUpload = 40 * 1024 ** 2;

async function addUp(app: App, { entityType, entityId }: Receipt): Promise<void> {
  if (entityType && entityId && isTableName(entityType)) await app.use(receipts)._zvReceiptsRollup(entityType, entityId);
}

/** Those of uploads and documents came to no mailbox, and show on either side. */
async function list(app: App, companyId?: string, mode?: string): Promise<Receipt[]> {
  const all = await app.store.find(table, companyId ? { entityId: companyId } : {});
  const ofMail = new Set(
    inMode(
      app,
      all
        .filter((row) => row['emailId'])
        .map((row) => ({ ...row, accountEmail: String(row['accountEmail'] ?? ''), emailId: String(row['emailId']) })),
      mode,
    ).map(({ id }) => id),
  );
  const day = (row: AnyRecord): string => String(row['date'] || row['at'] || '');
  return all
    .filter((row) => row['status'] !== 'dismissed' && (!row['emailId'] || ofMail.has(row.id)))
    .toSorted((a, b) => day(b).localeCompare(day(a)));
}

async function update(
  app: App,
  { id, ...typed }: { id: string; payee?: string; amount?: string; date?: string; notes?: string },
): Promise<{ ok: true } | Reply> {
  const amount = typed.amount?.trim() ? readAmount(typed.amount) : null;
  const date = typed.date?.trim() ? readDay(typed.date.trim()) : '';
  if (amount === undefined) return refuse(400, whyUnread('currency', typed.amount!));
  if (typed.date?.trim() && !date) return refuse(400, whyUnread('date', typed.date));
  // Shown as dollars, a sum of euros would be another.
  const isAbroad = inOtherMoney.test(typed.amount ?? '');
  const sum = isAbroad ? { amount: null, asked: typed.amount!.trim() } : { amount, asked: '' };
  const fields = { ...typed, ...(typed.amount !== undefined && sum), ...(typed.date !== undefined && { date }) };
  const saved = await app.store.patch(table, id, fields);
  if (!saved) return refuse(404, 'This receipt is not on file any more.');
  await addUp(app, saved);
  return { ok: true };
}

/** Writes the bytes under the first free name, and gives the path within the data folder. */
async function keepFile({ dataDir }: App, { payee, date, name }: NewReceipt, bytes: Uint8Array): Promise<string> {
  const folder = join('receipts', date.slice(0, 4), date.slice(5, 7));
  await mkdir(join(dataDir, folder), { recursive: true });
  const given = basename(name.replaceAll('\\', '/'));
  const extension = extname(given).slice(0, 12);
  const parts = [safeFileName(payee, 60) || 'Receipt', date, safeFileName(basename(given, extension), 100) || 'file'];
  const stem = parts.join('-');
  for (let copy = 1; ; copy += 1) {
    const path = join(folder, safeFileName(`${stem}${copy > 1 ? ` ${copy}` : ''}${extension}`));
    try {
      await writeFile(join(dataDir, path), bytes, { flag: 'wx' });
      return path.replaceAll('\\', '/');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

async function upload(app: App, sent: NewReceipt): Promise<{ ok: true; receipt: Receipt } | Reply> {
  const [, mime = '', data = ''] = /^data:([^;,]*)[^,]*;base64,(.+)$/s.exec(sent.data) ?? [];
  const bytes = Buffer.from(data, 'base64');
  if (!bytes.length) return refuse(400, 'This file is empty or could not be read.');
  const kind = kindOf(sent.name, sent.mime || mime);
  if (kind !== 'picture' && kind !== 'pdf' && !_zvIsImageDoc(sent.name, sent.mime || mime))
    return refuse(415, 'A receipt is a picture or a PDF file.');
  if (sent.companyId && !app.store.get('company', sent.companyId)) return refuse(404, 'This place is not on file any more.');
  const filePath = await keepFile(app, sent, bytes);
  const { companyId, payee, date } = sent;
  const owner = companyId ? { entityType: 'company', entityId: companyId } : {};
  const record = { id: newId('Rcpt-'), payee, amount: null, date, source: 'upload', mime: sent.mime || mime, filePath, ...owner };
  try {
    const receipt: Receipt = await app.store.put(table, record);
    await addUp(app, receipt);
    return { ok: true, receipt };
  } catch (error) {
    await rm(join(app.dataDir, filePath), { force: true });
    throw error;
  }
}

/** A drawing may hold scripts: none runs, also when it is opened by itself. */
const nothingRuns = "default-src 'none'; style-src 'unsafe-inline'; sandbox";

async function file(app: App, id: string): Promise<Reply> {
  const receipt: (Receipt & { mime?: string }) | null = app.store.get(table, id);
  const path = receipt?.docId
    ? await app.use(documentFiling).pathOf(receipt.docId)
    : receipt?.filePath && (await insideFolder(join(app.dataDir, 'receipts'), join(app.dataDir, receipt.filePath)));
  if (!path) return refuse(404, 'The file of this receipt is not there any more.');
  const name = basename(path);
  const kind = kindOf(name, receipt?.mime);
  const type =
    kind === 'pdf'
      ? 'application/pdf'
      : kind === 'picture'
        ? (pictureType(name, receipt?.mime) ?? 'image/png')
        : 'application/octet-stream';
  const headers = {
    'content-type': type,
    'content-disposition': disposition(kind === 'pdf' || kind === 'picture' ? 'inline' : 'attachment', name),
    'x-content-type-options': 'nosniff',
    ...(kind === 'picture' && { 'content-security-policy': nothingRuns }),
  };
  return new Reply(200, headers, createReadStream(path));
}

const typed = z.string().optional();
export const answerReceipts: Answered[] = [
  answer(listReceipts, { companyId: typed, mode: typed }, async ({ companyId, mode }, app) => {
    const found = await list(app, companyId, mode);
    return { ok: true, receipts: found, elsewhere: !found.length && (await list(app, companyId)).length > 0 };
  }),
  answer(updateReceipt, { id: z.string(), payee: typed, amount: typed, date: typed, notes: typed }, (sent, app) => update(app, sent)),
  answer(
    uploadReceipt,
    {
      companyId: z.string(),
      payee: z.string(),
      name: z.string(),
      mime: z.string(),
      date: z.iso.date().or(z.literal('').transform(() => _zvTodayLocal())),
      data: z.string(),
    },
    (sent, app) => upload(app, sent),
    { maxBytes: largestUpload },
  ),
  answer(receiptFile, { id: z.string() }, ({ id }, app) => file(app, id)),
];
