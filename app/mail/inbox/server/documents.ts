/** Filing what came with a mail among an account's documents. */
import { Readable } from 'node:stream';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import type { Document } from '#book/documents/shared/document.ts';
import { findMail, mailFiles } from '#mail/mailbox/server/door.ts';
import { fileDocument, fileDocuments, type FileOfMessage } from '../shared/routes.ts';
import { noAccount, noMail } from './mail.ts';

type Outcome = 'filed' | 'already' | Reply;

async function file(app: App, companyId: string, { emailId, idx }: FileOfMessage): Promise<Outcome> {
  const { store } = app;
  const [account, stored] = [accountWith(store, companyId), findMail(store, emailId)];
  if (!account) return noAccount();
  if (!stored) return noMail();
  // It may have gone to another account before.
  const isHere = ({ entityType = '', entityId = '' }: Document): boolean =>
    entityId === companyId || store.get(entityType as 'contact', entityId)?.companyId === companyId;
  if ((await store.find('document', { emailId, emailIdx: idx })).some(isHere)) return 'already';
  const { name = 'attachment', mime = '' } = stored.mail.attachments?.[idx] ?? {};
  const bytes = app.use(mailFiles).read(stored.mail, idx);
  if (!bytes) return refuse(404, `“${name}” is not kept here; it is still in your mailbox.`);
  const given = { entityType: account.type, entityId: companyId, filename: name, mimeType: mime };
  await app.use(documentFiling).file(given, Readable.from(bytes), { emailId, emailIdx: idx, source: 'mail' });
  const filed = { filedTo: companyId, filedAt: new Date(app.now()).toISOString() };
  const attachments = store.get(stored.table, emailId)?.attachments?.map((one, at) => (at === idx ? { ...one, ...filed } : one));
  if (attachments) await store.patch(stored.table, emailId, { attachments });
  return 'filed';
}

export const attachmentFiling: Service<(companyId: string, item: FileOfMessage) => Promise<Outcome>> = service('the filing of attachments');

/** One after the other, so that two presses make one document. */
export function makeAttachmentFiling(app: App): (companyId: string, item: FileOfMessage) => Promise<Outcome> {
  let line: Promise<unknown> = Promise.resolve();
  return (companyId, item) => {
    const outcome = line.then(() => file(app, companyId, item));
    line = outcome.catch(() => {});
    return outcome;
  };
}

const item = { emailId: z.string(), idx: z.int().min(0) };

export const documentRoutes: Answered[] = [
  answer(fileDocument, { ...item, companyId: z.string() }, async ({ companyId, ...one }, app) => {
    const outcome = await app.use(attachmentFiling)(companyId, one);
    return outcome instanceof Reply ? outcome : { ok: true, already: outcome === 'already' };
  }),
  answer(fileDocuments, { companyId: z.string(), items: z.array(z.object(item)).min(1) }, async ({ companyId, items }, app) => {
    const outcomes: Outcome[] = [];
    for (const one of items) outcomes.push(await app.use(attachmentFiling)(companyId, one));
    const counted = (kind: Outcome): number => outcomes.filter((outcome) => outcome === kind).length;
    const left = items.filter((_, at) => outcomes[at] instanceof Reply);
    const [first] = outcomes;
    if (left.length === items.length && first instanceof Reply) return first;
    return { ok: true, filed: counted('filed'), already: counted('already'), ...(left.length > 0 && { left }) };
  }),
];
