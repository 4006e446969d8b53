import type { App } from '#core/server/app.ts';
import type { WriteBack } from '../door.ts';
import { makeGmailWriteBack } from './gmail-api.ts';
import { makeGraphWriteBack } from './graph.ts';
import { makeImapWriteBack } from './imap.ts';

/** Each way to a mailbox takes the mails that it can find there again. */
export function makeWriteBack(app: App): WriteBack {
  const ways = [makeImapWriteBack(app), makeGraphWriteBack(app), makeGmailWriteBack(app)];
  return {
    queue(message, action) {
      for (const way of ways) way.write(message, action);
    },
    retry() {
      for (const way of ways) way.retry();
    },
  };
}
