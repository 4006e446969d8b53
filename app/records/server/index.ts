import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { listReply } from '#core/server/list-reply.ts';
import { refuse } from '#core/server/reply.ts';
import { oneRecord, recordList } from '../shared/record-routes.ts';
import { duplicates, merges } from './door.ts';
import { answerDupes } from './duplicates/answer-groups.ts';
import { _findDuplicates, findRepeated } from './duplicates/find-duplicates.ts';
import { makePersonIndex, personIndex } from './duplicates/person-index.ts';
import { answerDupesMerge } from './merge/answer-merge.ts';
import { makeMerges } from './merge/merge.ts';
import { recordType } from './record-type.ts';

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
    answerDupes,
    answerDupesMerge,
    answer(recordList, { type: recordType }, ({ type }, { store }, asked) => listReply(asked, 'records', `${type}.${store.tableVersion(type)}`, () => store.texts(type))),
    answer(oneRecord, { type: recordType, id: z.string() }, ({ type, id }, { store }) => {
      const record = store.get(type, id);
      return record ? { ok: true, record } : refuse(404, 'This record is not there any more.');
    }),
  ],
  onWrite: (write, app) => app.use(personIndex).noteWrite(write),
};
