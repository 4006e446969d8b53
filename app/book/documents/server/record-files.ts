import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Reply } from '#core/server/reply.ts';
import { accountIdOf, meantType } from '#book/companies/server/door.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { recordMail } from '#mail/mailbox/shared/record-mail.ts';
import type { Document, ListedDocument } from '../shared/document.ts';
import { mailFile, mailSheet, recordFiles, type FileEntry } from '../shared/files.ts';
import { asDownload, asShown } from './documents/inline.ts';
import { borrowedBy, linkedWith } from './documents/list-documents.ts';
import { copyOf, findMailFile } from './documents/mail-file.ts';
import { readSheet } from './documents/read-sheet.ts';
import { readChanged } from './extraction/extraction.ts';
import { collect, documentEntry } from './files/entries.ts';
import { mailTables } from './files/groups.ts';

/** A record's documents, those of its company or its people, and what came with its mail; an attachment that was filed is there once. */
async function filesOf(app: App, type: string, id: string): Promise<FileEntry[]> {
  const answered = await app.api(recordMail, { type, id });
  const mailIds = 'emails' in answered ? answered.emails.map((mail) => mail.id) : [];
  // What another account has of the same mail is that account's.
  const account = accountIdOf(app.store, { id, entityType: type, entityId: id });
  const isNear = (document: Document): boolean => !account || [account, ''].includes(accountIdOf(app.store, { ...document }));
  const filed = Map.groupBy((await app.store.findAny('document', { emailId: mailIds })).filter(isNear), ({ emailId }) => emailId);
  const mailed = mailTables.flatMap((table) =>
    app.store.findLeanIds(table, mailIds).flatMap((mail) => collect(app, mail, table, filed.get(mail.id) ?? [])),
  );
  const listed = new Set(mailed.map(({ docId }) => docId));
  const borrowed = isAccount(type) || type === 'contact' ? await borrowedBy(app, { entityType: type, entityId: id }) : [];
  const filedHere = await app.store.find('document', { entityId: id });
  readChanged(app, filedHere);
  const own = new Map<string, ListedDocument>();
  for (const document of [...linkedWith(app, id), ...borrowed, ...filedHere]) if (!listed.has(document.id)) own.set(document.id, document);
  return [...[...own.values()].map((document) => documentEntry(app, document)), ...mailed].sort((a, b) => b.at.localeCompare(a.at));
}

const place = { emailId: z.string(), idx: z.string().regex(/^\d+$/) };

export const answerFiles: Answered[] = [
  answer(recordFiles, { id: z.string(), type: z.string() }, async ({ id, type }, app) => ({
    ok: true,
    files: await filesOf(app, meantType(app.store, type, id), id),
  })),
  answer(mailFile, { ...place, inline: z.coerce.number().pipe(z.literal(1)).optional() }, async ({ emailId, idx, inline }, app) => {
    const file = findMailFile(app, emailId, Number(idx));
    if (file instanceof Reply) return file;
    return inline ? asShown(app, await copyOf(file), file.name, file.mime) : asDownload(file.name, file.bytes);
  }),
  answer(mailSheet, { ...place, sheet: z.coerce.number().int().min(0).optional() }, async ({ emailId, idx, sheet = 0 }, app) => {
    const file = findMailFile(app, emailId, Number(idx));
    return file instanceof Reply ? file : readSheet({ path: await copyOf(file), sheet });
  }),
];
