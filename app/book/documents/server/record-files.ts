import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { mailFiles } from '#mail/mailbox/server/door.ts';
import type { Email, StoredFile } from '#mail/mailbox/shared/message.ts';
import { recordMail, type HistoryMail } from '#mail/mailbox/shared/record-mail.ts';
import { _zvAttMetaOf } from '#mail/mailbox/shared/slim-files.ts';
import { _docCategoryOf } from '../shared/document-category.ts';
import { mailFile, mailSheet, recordFiles, removeMailFile, type FileEntry } from '../shared/files.ts';
import { asDownload, asShown } from './documents/inline.ts';
import { copyOf, findMailFile } from './documents/mail-file.ts';
import { readSheet } from './documents/read-sheet.ts';

async function filed({ store }: App, entityId: string): Promise<FileEntry[]> {
  const documents = await store.find('document', { entityId });
  return documents.map((one) => {
    const name = one.filename || one.name || '(no name)';
    const docCategory = one.docCategory || _docCategoryOf(name);
    return {
      docId: one.id,
      name,
      mime: one.mimeType ?? '',
      src: 'filed',
      at: one.uploadedAt || one.createdAt || '',
      ...(docCategory && { docCategory }),
    };
  });
}

/** What a mail brought along, but for the pictures in its text. */
function filesOf({ id, attMeta = [] }: Email, { direction, from = '', subject, sentAt }: HistoryMail): FileEntry[] {
  return attMeta.flatMap(({ name, mime, inline, cleared, removed }, idx): FileEntry[] => {
    if (inline || removed || !name) return [];
    const docCategory = _docCategoryOf(name);
    const mail = { emailId: id, idx, dir: direction === 'outbound' ? ('out' as const) : ('in' as const), from, subject, at: sentAt };
    return [{ ...mail, name, mime, ...(docCategory && { docCategory }), ...(cleared && { gone: true }) }];
  });
}

async function mailed(app: App, type: string, id: string): Promise<FileEntry[]> {
  const answered = await app.api(recordMail, { type, id });
  const mails = new Map(('emails' in answered ? answered.emails : []).map((mail) => [mail.id, mail]));
  const rows = app.store.findLeanIds('email', [...mails.keys()]);
  return rows.flatMap((row) => filesOf(row, mails.get(row.id)!));
}

/** Its name and size still tell that the mail had it. */
async function remove({ store, use }: App, mail: Email, index: number): Promise<void> {
  const attachments = (mail.attachments ?? []).map((file, at): StoredFile => {
    if (at !== index) return file;
    const { name, mime, size, inline, cid } = file;
    return { name, mime, size, ...(inline && { inline }), ...(cid && { cid }), cleared: true, hasFile: false, removed: true };
  });
  await store.patch('email', mail.id, { attachments, attMeta: _zvAttMetaOf(attachments) ?? [] });
  use(mailFiles).forget(mail.id, index);
}

const place = { emailId: z.string(), idx: z.string().regex(/^\d+$/) };

export const answerFiles: Answered[] = [
  answer(recordFiles, { id: z.string(), type: z.string() }, async ({ id, type }, app) => {
    const files = (await Promise.all([filed(app, id), mailed(app, type, id)])).flat();
    return { ok: true, files: files.toSorted((a, b) => b.at.localeCompare(a.at)) };
  }),
  answer(removeMailFile, { emailId: z.string(), idx: z.int().nonnegative() }, async ({ emailId, idx }, app) => {
    const mail = app.store.get('email', emailId);
    if (!mail?.attachments?.[idx]) return refuse(404, 'This file is not there any more.');
    await remove(app, mail, idx);
    return { ok: true };
  }),
  answer(mailFile, { ...place, inline: z.coerce.number().pipe(z.literal(1)).optional() }, async ({ emailId, idx, inline }, app) => {
    const file = findMailFile(app, emailId, Number(idx));
    if (file instanceof Reply) return file;
    return inline ? asShown(await copyOf(file), file.name, file.mime) : asDownload(file.name, file.bytes);
  }),
  answer(mailSheet, { ...place, sheet: z.coerce.number().int().min(0).optional() }, async ({ emailId, idx, sheet = 0 }, app) => {
    const file = findMailFile(app, emailId, Number(idx));
    return file instanceof Reply ? file : readSheet({ path: await copyOf(file), sheet });
  }),
];
