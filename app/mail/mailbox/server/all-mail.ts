import type { App } from '#core/server/app.ts';
import { memGuard } from '#core/server/perf/mem-guard.ts';
import { _mailHappened, _zvSendClass, type Email, type EmailSend } from '../shared/message.ts';
import type { AllMail } from './door.ts';

const longestMs = 120_000;

export function makeAllMail({ store, use }: Pick<App, 'store' | 'use'>): AllMail {
  let kept: { key: string; at: number; rows: (EmailSend | Email)[] } | undefined;
  use(memGuard).register('all mail', longestMs, (maxAgeMs) => {
    if (kept && Date.now() - kept.at >= maxAgeMs) kept = undefined;
  });
  return {
    async _allMailRows() {
      const key = `${store.tableVersion('email_send')}:${store.tableVersion('email')}`;
      if (kept?.key !== key || Date.now() - kept.at >= longestMs) kept = { key, at: Date.now(), rows: await _allMailRowsBuild(store) };
      return [...kept.rows];
    },
  };
}

/** A message of the app's own also comes back from the mailbox, as a copy in its Sent folder: the first counts. */
export async function _allMailRowsBuild(store: App['store']): Promise<(EmailSend | Email)[]> {
  // Of a mail that was handed to a mail program as a file, the copy counts that comes once it is sent.
  const sent = (await store.find('email_send')).filter((send) => _mailHappened(send) && _zvSendClass(send) !== 'handed_off');
  const known = new Set(sent.map(({ messageId }) => messageId));
  const synced = (await store.find('email')).filter(({ messageId }) => !messageId || !known.has(messageId));
  return [...sent, ...synced];
}
