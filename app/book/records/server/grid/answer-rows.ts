import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { listOf, listReply } from '#core/server/list-reply.ts';
import { refuse } from '#core/server/reply.ts';
import { hole, idOf, type Cells } from '#core/server/store.ts';
import { gridRows } from '../../shared/grid-rows.ts';
import { recordType } from '../record-type.ts';
import type { Counts } from './counted.ts';
import { firstLists, readList } from './read-list.ts';

const mostFields = 300;

/** The rows go out as the store keeps their text; what is counted is filled in. */
export const answerGridRows: Answered = answer(gridRows, { type: recordType, fields: z.string() }, async ({ type, fields }, app, asked) => {
  const names = fieldNames(fields);
  if (!names) return refuse(400, `The fields of a grid are sent as a list of at most ${mostFields} names.`);
  app.use(firstLists).asked(type, names);
  const stored = app.store.tableVersion(type);
  const { rows, counted, counts } = await readList(app, type, names);
  const version = Buffer.from(`${type}.${stored}.${counts?.version}.${fields}`).toString('base64url');
  return listReply(asked, 'rows', version, () => listOf(counts ? withCounts(rows, counted, counts) : rows), { fields: names });
});

function* withCounts(rows: readonly Cells[], fields: readonly string[], counts: Counts): Iterable<string> {
  for (const text of rows) {
    const counted = counts.of(idOf(text));
    let at = 0;
    yield text.replaceAll(hole, () => JSON.stringify(counted?.[fields[at++]!] ?? null));
  }
}

function fieldNames(sent: string): string[] | null {
  try {
    const names: unknown = JSON.parse(sent);
    return Array.isArray(names) && names.length <= mostFields && names.every((name) => typeof name === 'string') ? names : null;
  } catch {
    return null;
  }
}
