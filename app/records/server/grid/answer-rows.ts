import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { listOf, listReply } from '#core/server/list-reply.ts';
import { refuse } from '#core/server/reply.ts';
import type { Lite } from '#core/server/store.ts';
import { gridRows, type GridRow } from '../../shared/grid-rows.ts';
import { recordType } from '../record-type.ts';
import { readFields, type Value } from '../rows.ts';
import { countedFields } from './counted.ts';

const mostFields = 400;

export const answerGridRows: Answered = answer(gridRows, { type: recordType, fields: z.string() }, async (sent, app, asked) => {
  const names = fieldNames(sent.fields);
  if (!names) return refuse(400, 'The fields of a grid are sent as a list of names.');
  const { type } = sent;
  const counts = await app.use(countedFields).read(type, names);
  const version = `${app.store.tableVersion(type)}.${counts.version}.${sent.fields}`;
  const { rows, valueOf } = await readFields(app, type, names.filter((name) => !counts.fields.has(name)));
  const values = names.map((name) => (counts.fields.has(name) ? counts.valueOf(name) : valueOf(name)));
  return listReply(asked, 'rows', Buffer.from(version).toString('base64url'), () => listOf(cellsOf(rows, values)));
});

function* cellsOf(rows: readonly Lite[], values: readonly Value[]): Iterable<GridRow> {
  for (const row of rows) yield [row.id, ...values.map((value) => value(row) ?? null)];
}

function fieldNames(sent: string): string[] | null {
  try {
    const names: unknown = JSON.parse(sent);
    return Array.isArray(names) && names.length <= mostFields && names.every((name) => typeof name === 'string') ? names : null;
  } catch {
    return null;
  }
}
