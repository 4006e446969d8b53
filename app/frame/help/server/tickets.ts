import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { appVersion } from '#core/server/version.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { phrase } from '#core/shared/phrase.ts';
import { newId } from '#core/shared/records.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { systemMail } from '#outreach/tracking/server/door.ts';
import { fileTicket, listTickets, mailTicket, supportInbox, type Ticket } from '../shared/support.ts';
import { supportLog } from './door.ts';

/** Where the maker reads requests, as it stands among the addresses of the services. */
export async function takeMakerEmail({ makerEmail }: Record<string, unknown>, app: App): Promise<void> {
  if (typeof makerEmail !== 'string' || makerEmail === (app.loadConfig().makerEmail ?? '')) return;
  if (!makerEmail || isFullAddress(makerEmail)) await app.saveConfig({ makerEmail });
}

/** Why the relay did not take the request; empty when it did. */
async function send(app: App, ticket: Ticket): Promise<string> {
  const config = app.loadConfig();
  const [to, relay] = [supportInbox(config), app.use(systemMail)];
  if (!to) return 'no support address is set';
  const { id, type, subject, details, severity, page, includeLog, logLines } = ticket;
  const replyTo = ticket.email || config.userEmail || '';
  const facts = [
    `Request: ${id}`,
    phrase('From: ', replyTo),
    phrase('Severity: ', severity),
    phrase('Page: ', page),
    // An error report and a sent log name it in their own words.
    !includeLog && `Version: ${appVersion}`,
  ];
  const log = includeLog && `--- App log ---\n${app.use(supportLog)._supportLogTail(logLines) || '(empty)'}`;
  const sent = await relay._sendSystemEmail(config, {
    purpose: 'personal',
    to,
    replyTo,
    subject: `[${(type || 'other').toUpperCase()}] ${subject || '(no subject)'}`.replace(/\s+/g, ' '),
    text: [details, facts.filter(Boolean).join('\n'), log].filter(Boolean).join('\n\n'),
  });
  return sent.ok ? '' : sent.error;
}

/** The same, for a request on file, which then knows whether it was mailed. */
async function mail(app: App, ticket: Ticket): Promise<string> {
  const failure = await send(app, ticket);
  if (failure) app.log(`[help] request ${ticket.id} is kept, but was not mailed: ${failure}`);
  else await app.store.patch('support_ticket', ticket.id, { emailed: true }, { actor: 'system' });
  return failure;
}

const line = z.string().trim().optional();

export const answerTickets: Answered[] = [
  answer(
    fileTicket,
    {
      type: line,
      subject: line,
      details: line,
      severity: line,
      email: line,
      page: line,
      includeLog: z.boolean().optional(),
      logLines: z.int().positive().optional(),
    },
    async (request, app) => {
      if (!request.subject && !request.details) return refuse(400, 'Add a subject or details.');
      const email = typedAddress(request.email ?? '');
      if (email && !isFullAddress(email)) return refuse(400, `“${email}” is no email address that support could answer.`);
      const ticket = await app.store.put('support_ticket', { ...request, email, id: newId('Req'), status: 'open' });
      const failure = await mail(app, ticket);
      return { ok: true, emailed: !failure, lacksAddress: !supportInbox(app.loadConfig()), ticket };
    },
  ),
  answer(mailTicket, { id: z.string() }, async ({ id }, app) => {
    const ticket = app.store.get('support_ticket', id);
    if (!ticket) return refuse(404, 'This request is no longer here.');
    const failure = ticket.emailed ? '' : await mail(app, ticket);
    return failure ? refuse(502, failure) : { ok: true };
  }),
  answer(listTickets, {}, async (_, { store }) => ({
    ok: true,
    tickets: (await store.find('support_ticket')).toSorted((a, b) => (b.createdAt ?? '').localeCompare(a.createdAt ?? '')),
  })),
];
