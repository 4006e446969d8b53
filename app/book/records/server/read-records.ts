import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { listReply } from '#core/server/list-reply.ts';
import { refuse, storedJson, type Reply } from '#core/server/reply.ts';
import type { Table } from '#core/shared/records.ts';
import { noRecord, normalizeFields, noteList, oneRecord, recordByQuery, recordList } from '../shared/record-routes.ts';
import { fieldFormats, heirs } from './door.ts';
import { notesOf } from './notes-of.ts';
import { recordType } from './record-type.ts';

const place = { type: recordType, id: z.string() };

export const answerReads: Answered[] = [
  answer(recordList, { type: recordType }, ({ type }, { store }, asked) =>
    listReply(asked, 'records', `${type}.${store.tableVersion(type)}`, () => store.texts(type)),
  ),
  answer(noteList, { about: z.string().optional() }, ({ about }, { store }, asked) => {
    if (about) return notesOf(store, about).then((records) => ({ records }));
    return listReply(asked, 'records', `note.${store.tableVersion('note')}`, () => store.texts('note'));
  }),
  answer(oneRecord, place, readOne),
  answer(recordByQuery, place, readOne),
  answer(normalizeFields, {}, async (_, app) => ({ ok: true, ...(await app.use(fieldFormats)._fieldFmtMigrate()) })),
];

function readOne({ type, id }: { type: Table; id: string }, { store, use }: App): Reply {
  const record = store.text(type, id);
  if (record) return storedJson(`{"ok":true,"record":${record}}`);
  const into = use(heirs)(id);
  return refuse(404, noRecord, into === id ? {} : { into });
}
