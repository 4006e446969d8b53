import type { ImapFlow } from 'imapflow';
import type { App } from '#core/server/app.ts';
import { mailSync, writeBack } from '../door.ts';
import { imapAccounts, type ImapAccount } from './accounts.ts';
import { SignInRefused } from '../sync/rail.ts';
import { connect } from './connection.ts';

const checkEveryMs = 60_000;
/** A server that refuses a sign-in is not asked again at once: it would lock the account. */
const afterRefusalMs = 5 * 60_000;
/** Servers drop a connection that says nothing for half an hour, and routers much sooner. */
const saysSomethingEveryMs = 4 * 60_000;
const listening = {
  disableAutoIdle: false,
  autoIdleDelay: 200,
  maxIdleTime: saysSomethingEveryMs,
  socketTimeout: 2 * saysSomethingEveryMs,
};

interface Watched {
  client?: ImapFlow;
  since: number;
  /** The computer was offline, or the server away. */
  isUnreached?: boolean;
}

/** Listens to each mailbox, so that new mail, and what is read elsewhere, is here within seconds. */
export function watchMailboxes(app: App): void {
  const watched = new Map<string, Watched>();
  let isDue = false;

  /** A burst of changes is one sync; one that was running already may have missed them. */
  function syncSoon(ms = 300): void {
    if (isDue) return;
    isDue = true;
    app.after('the sync after a change in a mailbox', ms, async () => {
      isDue = false;
      const { busy } = await app.use(mailSync)._inboxSyncAll(app.loadConfig());
      if (busy) syncSoon(1000);
    });
  }
  async function watch(key: string, { email, options }: ImapAccount): Promise<void> {
    const watching: Watched = { since: app.now() };
    watched.set(key, watching);
    try {
      const client = (watching.client = await connect(options, listening));
      client.on('close', () => watched.get(key) === watching && watched.delete(key));
      await client.mailboxOpen('INBOX', { readOnly: true });
      for (const change of ['exists', 'flags', 'expunge'] as const) client.on(change, () => syncSoon());
      syncSoon();
      app.use(writeBack).retry();
    } catch (error) {
      watching.client?.close();
      watching.isUnreached = !(error instanceof SignInRefused);
      app.log(`[mail] ${email} can't be watched now: ${error instanceof Error ? error.message : error}`);
    }
  }
  function refresh(): void {
    const wanted = new Map(imapAccounts(app.loadConfig()).map((account) => [JSON.stringify(account), account]));
    for (const [key, { client, since, isUnreached }] of watched) {
      const isOver = !wanted.has(key) || isUnreached || (!client && app.now() - since > afterRefusalMs);
      if (!isOver) continue;
      watched.delete(key);
      client?.close();
    }
    for (const [key, account] of wanted) if (!watched.has(key)) void watch(key, account);
  }
  app.config.onSave(refresh);
  app.config.whenOpen(refresh);
  app.every('the check of the watched mailboxes', checkEveryMs, refresh);
}
