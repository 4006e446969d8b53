import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import type { OutgoingMessage } from '../../shared/outgoing.ts';
import { imapAccounts } from '../imap/accounts.ts';
import { withConnection } from '../imap/connection.ts';
import { _imapListFolders, _imapSentFolder, folderFor } from '../imap/folders.ts';
import { compose } from './compose.ts';

/** These put what is sent through them into the Sent folder by themselves. */
const keepsCopies = /(^|\.)(gmail|googlemail|office365|outlook)\.com$/i;

/**
 * Puts a mail that left by SMTP into its mailbox's Sent folder, where the user's other mail programs look for it. The mail
 * has gone by then, so nobody waits for this and a failure is only logged.
 */
export async function keepSentCopy(app: App, config: Config, account: string, message: OutgoingMessage, messageId: string): Promise<void> {
  const mailbox = imapAccounts(config).find(({ email }) => email === account);
  if (!mailbox || keepsCopies.test(mailbox.options.host)) return;
  try {
    const copy = compose({ ...message, headers: { ...message.headers, 'Message-ID': messageId } });
    // The sender sees whom they wrote to unseen.
    copy.keepBcc = true;
    const source = await copy.build();
    await withConnection(mailbox.options, async (client) => {
      const chosen = mailbox.isPrimary && config.imapSentFolder?.trim();
      const folder = chosen || (folderFor(await _imapListFolders(client), '\\Sent') ?? _imapSentFolder({ gmailEmail: account }));
      await client.mailboxOpen(folder);
      const there = await client.search({ header: { 'message-id': messageId } });
      if (!there || !there.length) await client.append(folder, source, ['\\Seen']);
    });
  } catch (error) {
    app.log(`[mail] a sent mail could not be put into the Sent folder of ${account}: ${reasonOf(error)}`);
  }
}
