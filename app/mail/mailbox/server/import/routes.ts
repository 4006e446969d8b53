import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { type ImportedFile, importRoute, outlookImportRoute, type OutlookMail } from '../../shared/import.ts';
import { mailFiling } from '../door.ts';
import { contactAt } from '../filing/context.ts';
import { answerImportEml } from './import-eml.ts';
import { importMail, makeFetched } from './import-mail.ts';

const text = z.string().optional();
const file = z.object({ name: text, mime: text, b64: text, data: text }) as z.ZodType<ImportedFile>;
const message = { companyId: text, from: text, to: text, cc: text, subject: text, body: text, html: text, sentAt: text, messageId: text };

export const importRoutes: Answered[] = [
  answerImportEml,
  answer(
    importRoute,
    { ...message, direction: text, contactEmail: text, source: text, attachments: z.array(file).optional() },
    async (sent, app) => ({
      ok: true,
      ...(await importMail(app, sent)),
    }),
  ),
  answer(outlookImportRoute, { emails: z.array(z.object({ ...message, address: z.string(), folder: text })), domain: text }, (sent, app) =>
    importFromOutlook(app, sent.emails),
  ),
];

/** Only mail of people who are contacts: the search also finds strangers at the same firm. */
async function importFromOutlook(
  app: App,
  emails: OutlookMail[],
): Promise<{ ok: true; created: number; skipped: number; unknown: number }> {
  const context = await app.use(mailFiling)._mailCtxCached(app.loadConfig());
  const fetched = await makeFetched(app);
  const counts = { created: 0, skipped: 0, unknown: 0 };
  for (const { address, folder = '', ...mail } of emails) {
    const contactEmail = address.trim().toLowerCase();
    const direction = /sent/i.test(folder) ? 'outbound' : 'inbound';
    const people = direction === 'outbound' ? { to: mail.to || address } : { from: mail.from || address };
    const { messageId, subject = '', sentAt = '' } = mail;
    if (!contactAt(contactEmail, context)) counts.unknown += 1;
    else if (!messageId && fetched({ dir: direction === 'outbound' ? 'out' : 'in', addr: contactEmail, subject, sentAt }))
      counts.skipped += 1;
    else if ((await importMail(app, { ...mail, ...people, direction, contactEmail, source: 'outlook' })).duplicate) counts.skipped += 1;
    else counts.created += 1;
  }
  return { ok: true, ...counts };
}
