import { setImmediate as turn } from 'node:timers/promises';
import type { App } from '#core/server/app.ts';
import { start } from '#core/server/start.ts';
import { mailSync } from '#mail/server/door.ts';
import { mail } from '#mail/server/index.ts';
import { imapAccounts } from '../app/mail/server/imap/accounts.ts';
import { withConnection } from '../app/mail/server/imap/connection.ts';
import { startMailbox, type TestMailbox } from '../app/mail/server/testing/mailbox.ts';
import { median, type Figure } from './figure.ts';

const mails = 600;
const letter = '<div style="color:#333"><p>Hello, here is what we said on the phone about the <b>offer</b>.</p></div>\r\n'.repeat(80);

/** New mail of a real server comes into the large book, beside the same mail that is only fetched. */
export async function mailFigures(dataDir: string): Promise<Figure[]> {
  // Without its start, which would listen to the mailbox and begin before the watch.
  const app = await start([{ ...mail, start() {} }], { dataDir, port: 0, key: 'bench', log: () => {} });
  const mailbox = await startMailbox('bench@quill.example');
  const { emailProvider = '', gmailEmail = '' } = app.loadConfig();
  await app.saveConfig(mailbox.settings);
  try {
    await app.use(mailSync)._inboxSyncAll(app.loadConfig());
    const rounds = [await syncRound(app, mailbox), await syncRound(app, mailbox), await syncRound(app, mailbox)];
    const [ours, floor] = [median(rounds.map((round) => round.ours)), median(rounds.map((round) => round.floor))];
    const each = (ms: number): string => `${(ms / mails).toFixed(2)} ms`;
    const held = Math.min(...rounds.map((round) => round.held));
    return [
      { what: 'a new mail is stored and filed, in bare fetches', ours: each(ours), floor: each(floor), value: ours / floor, limit: { atMost: 4 } },
      { what: `the longest hold while ${mails} mails come in`, ours: '', floor: '', value: held, unit: 'ms', limit: { atMost: 15 } },
    ];
  } finally {
    await app.saveConfig({ emailProvider, gmailEmail, gmailAppPassword: '' });
    for (const table of ['_mail_places', '_mail_pending']) app.store.rawRun(`DELETE FROM ${table} WHERE account = ?`, [mailbox.email]);
    app.store.rawRun("DELETE FROM email WHERE data ->> '$.accountEmail' = ?", [mailbox.email]);
    mailbox.close();
    await app.close();
  }
}

async function syncRound(app: App, mailbox: TestMailbox): Promise<{ ours: number; floor: number; held: number }> {
  const round = app.store.count('email');
  for (let at = 0; at < mails; at += 1) {
    const head = `Message-ID: <${round}-${at}@bench>\r\nFrom: Ann Lee <ann${at}@firm${at}.example>\r\nTo: bench@quill.example\r\nSubject: Offer ${at}`;
    mailbox.deliver(`${head}\r\nContent-Type: text/html; charset=utf-8\r\n\r\n${letter}`);
  }
  const held = watchHolds();
  const ours = await timed(() => app.use(mailSync)._inboxSyncAll(app.loadConfig()));
  return { held: held(), ours, floor: await timed(() => fetchNewest(app)) };
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const since = performance.now();
  await work();
  return performance.now() - since;
}

function fetchNewest(app: App): Promise<void> {
  const [account] = imapAccounts(app.loadConfig());
  return withConnection(account!.options, async (client) => {
    const { exists } = await client.mailboxOpen('INBOX');
    for (let at = exists - mails + 1; at <= exists; at += 12) await client.fetchAll(`${at}:${Math.min(at + 11, exists)}`, { source: true });
  });
}

/** Gives the longest that the server's thread worked without a turn for others; what else the machine does is not counted. */
function watchHolds(): () => number {
  const worked = (): number => {
    const { user, system } = process.threadCpuUsage();
    return (user + system) / 1000;
  };
  let longest = 0;
  let isOver = false;
  void (async () => {
    for (let since = worked(); !isOver; since = worked()) {
      await turn();
      longest = Math.max(longest, worked() - since);
    }
  })();
  return () => {
    isOver = true;
    return longest;
  };
}
