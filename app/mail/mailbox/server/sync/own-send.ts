import type { App } from '#core/server/app.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import type { EmailSend } from '../../shared/message.ts';
import { noSubject } from '../graph/send.ts';
import type { ParsedMessage } from '../mime/parse-message.ts';

const apartMs = 10 * 60_000;

/** How a copy in the Sent folder is found there again. */
type Copy = { graphId: string } | { gmailId: string };

/**
 * Microsoft names a message only as it sends it, and Google puts a name of its own in the place of the one it was given. The
 * copy in the Sent folder tells the Message-ID of the mail that the app put on file, without which one message would count as
 * two, and an answer would belong to none.
 */
export async function nameOwnSend({ store }: App, { headers }: ParsedMessage, copy: Copy, sentAt: Date): Promise<void> {
  const [messageId, written = '', to = ''] = ['message-id', 'subject', 'to'].map((name) => headers.get(name));
  if (!messageId) return;
  const subject = written === noSubject ? '' : written;
  const isUnnamed = (row: EmailSend): boolean => ('graphId' in copy ? !row.messageId : !row.gmailId);
  const sends = await store.find('email_send', { via: 'graphId' in copy ? 'graph' : 'gmailapi', subject });
  if (sends.some((row) => row.messageId === messageId)) return;
  const own = sends.find(
    (row) =>
      isUnnamed(row) &&
      Math.abs(Date.parse(row.sentAt ?? '') - sentAt.getTime()) < apartMs &&
      // One with blind copies alone names nobody.
      to.toLowerCase().includes(_emailHeaderAddrs(row.to)[0]?.email ?? ''),
  );
  if (own) await store.patch('email_send', own.id, { messageId, ...copy }, { actor: 'sync' });
}
