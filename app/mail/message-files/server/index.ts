import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { make } from '#core/server/platform/os-open.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { mailReading, messageFiles } from '#mail/mailbox/server/door.ts';
import { _mailHappened, wentAsFile, type EmailSend } from '#mail/mailbox/shared/message.ts';
import { recordMail } from '#mail/mailbox/shared/record-mail.ts';
import { type ListedSend, openEml, readEml, type Sends, sendsForCompany, sendsForContact } from '../shared/routes.ts';
import { mailProgram } from './door.ts';
import { answerTemplates, messageFileIn, templatesFolder } from './templates.ts';

/** Sends name their file from the data folder on, or from `out`. */
const storedFile = ({ dataDir }: App, path: string): Promise<string> => messageFileIn(join(dataDir, 'out'), path.replace(/^out[/\\]/, ''));

const listed = [
  'id',
  'kind',
  'subject',
  'sentAt',
  'createdAt',
  'contactId',
  'contactName',
  'companyId',
  'email',
  'sequenceId',
  'sequenceName',
  'stepNum',
  'totalSteps',
  'emlPath',
] as const;

function sendsOf({ store }: App, found: readonly (EmailSend & ListedSend)[]): Sends {
  const sent = found.filter((send) => send.status !== 'received' && (_mailHappened(send) || wentAsFile(send)));
  const sequences = store.findLiteIds(
    'sequence',
    ['name'],
    sent.flatMap(({ sequenceId }) => sequenceId || []),
  );
  return {
    ok: true,
    sends: sent.map((send) => ({
      ...(Object.fromEntries(listed.map((field) => [field, send[field]])) as ListedSend),
      email: send.email || send.contactEmail,
    })),
    sequenceNames: Object.fromEntries(sequences.map(({ id, name }) => [id, String(name ?? '')])),
  };
}

const text = z.string().optional();

/** What a Mac calls the mail programs of the settings. */
const mailPrograms: { [choice: string]: string | undefined } = { outlook: 'Microsoft Outlook', mail: 'Mail' };

export const messageFileRoutes: ServerFeature = {
  writtenIn: [templatesFolder],
  services: [provide(mailProgram, () => make())],
  routes: [
    ...answerTemplates,
    answer(readEml, { path: z.string() }, async ({ path }, app) => {
      const raw = await readFile(await storedFile(app, path));
      const { headers, html, text: plain } = app.use(messageFiles).read(raw);
      const [subject = '', to = '', date = ''] = ['subject', 'to', 'date'].map((name) => headers.get(name));
      const body = html ? app.use(mailReading)._sanitizeEmailHtml(html) : xmlText(plain).replaceAll('\n', '<br>');
      return { ok: true, content: raw.toString(), preview: { subject, to, date, html: body } };
    }),
    answer(openEml, { path: z.string() }, async ({ path }, app) =>
      app.use(mailProgram).open(await storedFile(app, path), mailPrograms[app.loadConfig().preferredMailApp ?? ''])
        ? { ok: true }
        : { ok: false, error: 'No mail program could be started.' },
    ),
    answer(sendsForContact, { contactId: text, email: text }, async ({ contactId, email }, app) => {
      const whose = contactId ? { contactId: [contactId] } : { email: email ? [email, email.toLowerCase()] : [] };
      const own = await app.store.findAny('email_send', whose);
      // A mail to several people names only the first of them as its contact.
      const mail = contactId ? await app.api(recordMail, { type: 'contact', id: contactId }) : undefined;
      const shared = mail && !('error' in mail) ? mail.emails.flatMap(({ id }) => app.store.get('email_send', id) ?? []) : [];
      return sendsOf(app, [...new Map([...own, ...shared].map((send) => [send.id, send])).values()]);
    }),
    answer(sendsForCompany, { companyId: z.string().min(1) }, async ({ companyId }, app) =>
      sendsOf(app, await app.store.find('email_send', { companyId })),
    ),
  ],
};
