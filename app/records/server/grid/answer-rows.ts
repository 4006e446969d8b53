import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { listOf, listReply } from '#core/server/list-reply.ts';
import { refuse } from '#core/server/reply.ts';
import { hole, type Cells } from '#core/server/store.ts';
import { gridRows } from '../../shared/grid-rows.ts';
import { recordType } from '../record-type.ts';
import { spellingsIn } from '../rows.ts';
import { countedFields, type Counts } from './counted.ts';

const mostFields = 300;

/** The rows go out as the store keeps their text; what is counted is filled in. */
export const answerGridRows: Answered = answer(gridRows, { type: recordType, fields: z.string() }, async ({ type, fields }, app, asked) => {
  const names = fieldNames(fields);
  if (!names) return refuse(400, `The fields of a grid are sent as a list of at most ${mostFields} names.`);
  const counts = await app.use(countedFields).read(type, names);
  const version = Buffer.from(`${type}.${app.store.tableVersion(type)}.${counts.version}.${fields}`).toString('base64url');
  const spellings = spellingsIn(app, type);
  const rows = await app.store.cellTexts(type, names.map((name) => (counts.fields.includes(name) ? [] : spellings(name))));
  return listReply(asked, 'rows', version, () => listOf(withCounts(rows, counts)), { fields: names });
});

function* withCounts(rows: readonly Cells[], { fields, of }: Counts): Iterable<string> {
  for (const { id, text } of rows) {
    const counted = fields.length ? of(id) : undefined;
    let at = 0;
    yield fields.length ? text.replaceAll(hole, () => String(counted?.[fields[at++]!] ?? null)) : text;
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
