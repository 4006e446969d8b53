import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { readBody } from '#core/server/http/body.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { _emailHeaderAddrs, inOrder } from '#core/shared/header-addresses.ts';
import { tableName } from '#core/shared/records.ts';
import { ownNames } from '#core/shared/self.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { importEml, type EmlImported } from '../../shared/import.ts';
import { _ownMailIdentity } from '../../shared/own-mail.ts';
import { writeBack } from '../door.ts';
import { _imapParseMessage, fromFile } from '../mime/parse-message.ts';
import { keepLarge } from '../sync/intake.ts';
import { contentOf } from '../sync/stored-mail.ts';
import { withNamesQuoted } from './bare-names.ts';
import { importMail, makeFetched } from './import-mail.ts';

const largest = 50 * 1024 ** 2;

async function importRaw(app: App, raw: Buffer): Promise<EmlImported | Reply> {
  const { store } = app;
  const message = _imapParseMessage(fromFile(raw));
  const header = (name: string): string => message.headers.get(name) ?? '';
  const [from, to, cc] = [header('from'), header('to'), header('cc')].map(withNamesQuoted) as [string, string, string];
  const subject = header('subject');
  if (!from && !subject) return refuse(400, 'This file does not read as an email.');
  const config = app.loadConfig();
  const own = _ownMailIdentity(config).emails;
  const [sender] = _emailHeaderAddrs(from);
  // Outlook writes colleagues, and the user, without an address.
  const isOwn = sender ? own.includes(sender.email) : ownNames(config).some((name) => comparable(name) === comparable(inOrder(from)));
  const party = (isOwn ? _emailHeaderAddrs(to).find(({ email }) => !own.includes(email)) : sender) ?? { email: '', name: '' };
  const sent = {
    from,
    to,
    subject,
    cc,
    sentAt: header('date'),
    messageId: header('message-id'),
    body: message.body,
    html: message.html,
  };
  const more = { ...contentOf(message), fromName: sender?.name ?? '', inReplyTo: header('in-reply-to'), references: header('references') };
  // A message that was dragged out of a mail program has lost its Message-ID.
  const copy = { dir: isOwn ? 'out' : 'in', addr: party.email, subject, sentAt: sent.sentAt } as const;
  const fetched = sent.messageId ? undefined : (await makeFetched(app))(copy);
  const { id, duplicate } = fetched
    ? { id: fetched, duplicate: 'signature' as const }
    : await importMail(app, { ...sent, direction: isOwn ? 'outbound' : 'inbound', contactEmail: party.email, source: 'eml' }, more);
  if (!duplicate) await keepLarge(app, id, message);

  const mail = store.get('email', id);
  const unarchived = Boolean(duplicate && mail?.inboxArchived);
  if (mail && unarchived) {
    await store.patch('email', id, { inboxArchived: false });
    app.use(writeBack).queue(mail, 'unarchive');
  }
  const { companyId = '' } = mail ?? store.get('email_send', id) ?? {};
  const account = store.get('company', companyId) ?? store.get(tableName('partner'), companyId);
  const repeated = duplicate && { dupId: id, dupVia: duplicate, unarchived };
  return {
    ok: true,
    id,
    subject,
    from,
    party,
    companyName: account ? displayName('company', account) : '',
    duplicate: Boolean(duplicate),
    ...repeated,
  };
}

export const answerImportEml: Answered = answer(
  importEml,
  {},
  async (_, app, { req }) => {
    const raw = await readBody(req, largest);
    return raw instanceof Reply ? raw : importRaw(app, raw);
  },
  { rawBody: true },
);
