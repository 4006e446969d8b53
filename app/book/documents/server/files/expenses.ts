import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { isTableName, tableName, type AnyRecord } from '#core/shared/records.ts';
import { receipts } from '#book/records/server/door.ts';
import { readDay } from '#book/records/shared/read-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { whyUnread } from '#book/records/shared/typed-field.ts';
import { nameOf, ownerOf, type Document, type Owner } from '../../shared/document.ts';
import {
  _docTextReceipt,
  currencyIn,
  expenseFields,
  folderExpenses,
  priceDocument,
  sumsOf,
  type Expense,
  type PricedExpense,
} from '../../shared/receipt.ts';

const table = tableName('mail_receipt');

async function rowOf({ store }: App, docId: string): Promise<AnyRecord | undefined> {
  return (await store.find(table, { docId }))[0];
}

async function addUp(app: App, { entityType, entityId }: Owner | AnyRecord): Promise<void> {
  const type = String(entityType);
  if (isTableName(type)) await app.use(receipts)._zvReceiptsRollup(type, String(entityId));
}

/** A document has one receipt row, which lies with the record that the document is filed on. */
async function writeRow(app: App, document: Document, fields: PricedExpense): Promise<void> {
  const former = await rowOf(app, document.id);
  const id = former?.id ?? `Rcpt-${document.id}`;
  const owner = ownerOf(document);
  await app.store.put(
    table,
    { ...app.store.get(table, id), id, docId: document.id, filePath: document.absPath, ...owner, ...fields },
    { onlyChanges: true },
  );
  if (former && former['entityId'] !== owner.entityId) await addUp(app, former);
  await addUp(app, owner);
}

/** After a document was read or moved: its row goes with it, and in an expense folder one is read off its text. */
export async function followDocument(app: App, docId: string): Promise<void> {
  const hasRow = Boolean(await rowOf(app, docId));
  const document = app.store.get('document', docId);
  if (!document) return;
  if (hasRow) return writeRow(app, document, {});
  const isExpense = document.entityType === 'folder' && app.store.get('folder', document.entityId ?? '')?.kind === 'expense';
  const receipt = isExpense && _docTextReceipt(document.extractedText?.slice(0, 50_000) ?? '', nameOf(document));
  if (!receipt) return;
  await app.store.patch('document', docId, { receipt }, { actor: 'system' });
  await writeRow(app, document, { payee: receipt.merchant, amount: receipt.total, date: receipt.date, currency: receipt.currency });
}

export async function forgetReceipt(app: App, docId: string): Promise<void> {
  const row = await rowOf(app, docId);
  if (!row) return;
  await app.store.remove(table, row.id);
  await addUp(app, row);
}

async function price(app: App, { docId, ...typed }: Expense & { docId: string }): Promise<{ ok: true } | Reply> {
  const document = app.store.get('document', docId);
  if (!document) return refuse(404, 'This document was deleted.');
  const [amount, date] = [typed.amount && readAmount(typed.amount), typed.date && readDay(String(typed.date))];
  if (typed.amount && amount === undefined) return refuse(400, whyUnread('currency', String(typed.amount)));
  if (typed.date && !date) return refuse(400, whyUnread('date', String(typed.date)));
  // A bare figure is in the currency that the receipt had.
  const currency = currencyIn(String(typed.amount ?? ''));
  await writeRow(app, document, { ...typed, ...(typed.amount && { amount }), ...(date && { date }), ...(currency && { currency }) });
  return { ok: true };
}

const value = z.union([z.string().trim(), z.number()]).optional();

export const answerExpenses: Answered[] = [
  answer(priceDocument, { docId: z.string(), payee: value, amount: value, date: value, notes: value }, (sent, app) => price(app, sent)),
  answer(folderExpenses, { id: z.string() }, async ({ id }, app) => {
    const found = await app.store.find(table, { entityId: id, entityType: 'folder' });
    const rows = found.map((row) => [row['docId'], Object.fromEntries([...expenseFields, 'currency'].map((field) => [field, row[field]]))]);
    const { total } = await app.use(receipts)._zvReceiptsRollup(tableName('folder'), id);
    return { ok: true, total, totals: sumsOf(found), rows: Object.fromEntries(rows) };
  }),
];
