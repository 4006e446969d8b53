import type { App } from '#core/server/app.ts';
import { newId } from '#core/shared/records.ts';
import { personName } from '#book/records/shared/record-name.ts';
import type { EmailSend, StoredFile } from '../../shared/message.ts';
import type { MailToSend, Sent } from '../../shared/outgoing.ts';
import type { SendRequest } from '../../shared/sending.ts';
import { beginningOf } from '../../shared/reading/segments.ts';
import { mailFiles, mailFiling } from '../door.ts';
import { contactAt } from '../filing/context.ts';
import { aboutFor } from '../filing/partner-domain.ts';
import { fromBase64 } from '../files/from-base64.ts';
import { writtenTo } from '../sync/stored-mail.ts';
import { textOfHtml } from '../mime/parse-message.ts';

/** Puts a mail that went out on file, under its company and contact. */
export async function recordSent(
  app: App,
  { kind, source, companyId, contactId, ...asked }: SendRequest,
  message: MailToSend,
  sent: Sent,
): Promise<EmailSend> {
  const { store, use } = app;
  const context = await use(mailFiling)._mailCtxCached(app.loadConfig());
  const { to, cc = [], bcc = [], subject, html = '', headers = {} } = message;
  const email = writtenTo([asked.contactEmail ?? '', ...to, ...cc, ...bcc], context.ownAddresses)?.email ?? '';
  const contact = store.get('contact', contactId || (contactAt(email, context)?.id ?? ''));
  const bodyText = message.text || textOfHtml(html);
  const row: EmailSend = {
    id: newId('snd_', 8),
    status: 'sent',
    kind: kind || (asked.test ? 'test' : 'oneoff'),
    source: source ?? '',
    via: sent.via,
    accountEmail: sent.accountEmail,
    from: sent.from,
    fromAddr: sent.accountEmail,
    to: to.join(', '),
    cc: cc.join(', '),
    bcc: bcc.join(', '),
    email,
    contactEmail: email,
    contactId: contactId || (contact?.id ?? ''),
    contactName: contact ? personName(contact) : '',
    subject,
    html,
    bodyText,
    snippet: beginningOf(bodyText),
    sentAt: new Date(app.now()).toISOString(),
    messageId: sent.messageId ?? '',
    ...(sent.trackId && { trackId: sent.trackId }),
    ...(asked.eventId && { eventId: asked.eventId }),
    ...(asked.recordId && { recordId: asked.recordId }),
    inReplyTo: headers['In-Reply-To'] ?? '',
    references: headers['References'] ?? '',
  };
  const isCustomers = companyId && !context.maps.byId.get(companyId)?.isPartner;
  // What is written to a partner and one customer is about the customer, from whichever page.
  row.companyId =
    (isCustomers ? companyId : aboutFor(row, context) || companyId) || use(mailFiling)._mailResolveCompanyMemo(row, 'out', context);
  row.attachments = await keepFiles(app, row.id, message);
  await store.put('email_send', row);
  app.broadcast({ type: 'mail_changed' });
  return row;
}

/** The files lie beside the record; pictures of the text stay in its HTML. */
async function keepFiles({ use }: App, id: string, { attachments = [] }: MailToSend): Promise<StoredFile[]> {
  const kept: StoredFile[] = [];
  for (const [index, { name, mime, data }] of attachments.entries()) {
    const size = await use(mailFiles).keep(id, index, fromBase64(data));
    kept.push({ name, mime: mime.toLowerCase(), size, hasFile: true });
  }
  return kept;
}
