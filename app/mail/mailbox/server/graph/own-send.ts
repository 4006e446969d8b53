import type { App } from '#core/server/app.ts';
import type { ParsedMessage } from '../mime/parse-message.ts';

const apartMs = 10 * 60_000;

/**
 * Microsoft names a message only as it sends it. Its copy in the Sent folder tells the Message-ID of the mail that the
 * app put on file, without which one message would count as two.
 */
export async function nameOwnSend({ store }: App, { headers }: ParsedMessage, graphId: string, sentAt: Date): Promise<void> {
  const messageId = headers.get('message-id');
  if (!messageId) return;
  const unnamed = await store.find('email_send', { via: 'graph', messageId: '', subject: headers.get('subject') ?? '' });
  const own = unnamed.find(
    (row) =>
      Math.abs(Date.parse(row.sentAt ?? '') - sentAt.getTime()) < apartMs &&
      headers
        .get('to')
        ?.toLowerCase()
        .includes(row.email ?? ''),
  );
  if (own) await store.patch('email_send', own.id, { messageId, graphId }, { actor: 'sync' });
}
