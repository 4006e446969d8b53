import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { listReply } from '#core/server/list-reply.ts';
import { refuse } from '#core/server/reply.ts';
import { normalizeFields, oneRecord, recordList } from '../shared/record-routes.ts';
import { makeColumns } from './columns/columns.ts';
import { makeCustomTypes } from './custom-types.ts';
import { columns, customTypes, duplicates, fieldFormats, merges, receipts, rows } from './door.ts';
import { answerDupes } from './duplicates/answer-groups.ts';
import { _findDuplicates, findRepeated } from './duplicates/find-duplicates.ts';
import { makePersonIndex, personIndex } from './duplicates/person-index.ts';
import { answerExports } from './export/answer-exports.ts';
import { makeFieldFormats } from './field-formats.ts';
import { sweepWhenChanged } from './format-sweep.ts';
import { answerDupesMerge } from './merge/answer-merge.ts';
import { makeMerges } from './merge/merge.ts';
import { makeReceipts } from './receipts.ts';
import { recordType } from './record-type.ts';
import { makeRows } from './rows.ts';
import { answerSaveRecord } from './save-record.ts';

export const records: ServerFeature = {
  services: [
    provide(duplicates, (app) => ({
      _findDuplicates: (...given) => _findDuplicates(app, ...given),
      findRepeated: (...given) => findRepeated(app, ...given),
    })),
    provide(personIndex, makePersonIndex),
    provide(merges, makeMerges),
    provide(customTypes, makeCustomTypes),
    provide(columns, makeColumns),
    provide(fieldFormats, makeFieldFormats),
    provide(rows, makeRows),
    provide(receipts, makeReceipts),
  ],
  routes: [
    answerDupes,
    answerDupesMerge,
    ...answerExports,
    answer(recordList, { type: recordType }, ({ type }, { store }, asked) => listReply(asked, 'records', `${type}.${store.tableVersion(type)}`, () => store.texts(type))),
    answer(oneRecord, { type: recordType, id: z.string() }, ({ type, id }, { store }) => {
      const record = store.get(type, id);
      return record ? { ok: true, record } : refuse(404, 'This record is not there any more.');
    }),
    answerSaveRecord,
    answer(normalizeFields, {}, async (_, app) => ({ ok: true, ...(await app.use(fieldFormats)._fieldFmtMigrate()) })),
  ],
  beforeWrite: ({ table, record }, app) => void app.use(fieldFormats)._fieldFmtNormRec(table, record),
  onWrite: (write, app) => app.use(personIndex).noteWrite(write),
  start: (app) => app.after('putting numbers in the form of their fields', 30_000, () => sweepWhenChanged(app)),
};
