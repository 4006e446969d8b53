import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { listReply } from '#core/server/list-reply.ts';
import { refuse } from '#core/server/reply.ts';
import { isTableName, type TableName } from '#core/shared/records.ts';
import { oneRecord, recordList } from '../shared/record-routes.ts';

const type: z.ZodType<TableName> = z.string().refine(isTableName, 'a record type is written in lower-case letters, digits and underscores');

export const records: ServerFeature = {
  routes: [
    answer(recordList, { type }, (sent, { store }, asked) => {
      const table = sent.type as TableName;
      return listReply(asked, 'records', `${table}.${store.tableVersion(table)}`, () => store.texts(table));
    }),
    answer(oneRecord, { type, id: z.string() }, (sent, { store }) => {
      const record = store.get(sent.type as TableName, sent.id);
      return record ? { ok: true, record } : refuse(404, 'This record is not there any more.');
    }),
  ],
};
