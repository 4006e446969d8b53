import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { isTableName, type Table } from '#core/shared/records.ts';
import { dupes, dupesMerge } from '../shared/duplicates.ts';
import { duplicates, merges } from './door.ts';
import { _findDuplicates, findRepeated } from './duplicates/find-duplicates.ts';
import { answerGroups } from './duplicates/answer-groups.ts';
import { makePersonIndex, personIndex } from './duplicates/person-index.ts';
import { makeMerges } from './merge/merge.ts';

const table: z.ZodType<Table> = z.custom<Table>((type) => typeof type === 'string' && isTableName(type), 'no record type has this name');

export const records: ServerFeature = {
  services: [
    provide(duplicates, (app) => ({
      _findDuplicates: (...given) => _findDuplicates(app, ...given),
      findRepeated: (...given) => findRepeated(app, ...given),
    })),
    provide(personIndex, makePersonIndex),
    provide(merges, makeMerges),
  ],
  routes: [
    answer(dupes, { type: table }, ({ type }, app) => answerGroups(app, type)),
    answer(
      dupesMerge,
      { type: table, keepId: z.string(), mergeIds: z.array(z.string()), via: z.string().optional(), reason: z.string().optional() },
      async (sent, app) => {
        if (!app.store.get(sent.type, sent.keepId)) return { ok: false, error: 'The record to keep is not on file.' };
        const { merged, byTable, errors } = await app.use(merges).merge(sent);
        return { ok: true, merged, repointed: sum(byTable), errors };
      },
    ),
  ],
  onWrite: (write, app) => app.use(personIndex).noteWrite(write),
};

function sum(counts: { [table: string]: number }): number {
  return Object.values(counts).reduce((all, count) => all + count, 0);
}
