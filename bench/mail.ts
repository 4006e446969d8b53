import { setTimeout as wait } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type { App } from '#core/server/app.ts';
import { start } from '#core/server/start.ts';
import { mailSync } from '#mail/mailbox/server/door.ts';
import { mailbox as mail } from '#mail/mailbox/server/index.ts';
import { imapAccounts } from '../app/mail/mailbox/server/imap/accounts.ts';
import { withConnection } from '../app/mail/mailbox/server/imap/connection.ts';
import { startMailbox, type TestMailbox } from '../app/mail/mailbox/server/testing/mailbox.ts';
import { median, ms, timed, type Figure } from './figure.ts';
import { watchHolds } from './processor.ts';

const mails = 600;
const letter = '<div style="color:#333"><p>Hello, here is what we said on the phone about the <b>offer</b>.</p></div>\r\n'.repeat(80);

interface Round {
  ours: number;
  floor: number;
  held: number;
  /** Bytes of memory in use when it is over. */
  memory: number;
}

/** New mail of a real server comes into the large book, beside the same mail that is only fetched. */
export async function mailFigures(dataDir: string): Promise<Figure[]> {
  // Without its start, which would listen to the mailbox and begin before the watch.
  const app = await start([{ ...mail, start() {} }], { dataDir, port: 0, key: 'bench', log: () => {} });
  const mailbox = await startMailbox('bench@quill.example');
  const { emailProvider = '', gmailEmail = '' } = app.loadConfig();
  await app.saveConfig(mailbox.settings);
  try {
    await sync(app);
    const rounds: Round[] = [];
    for (let round = 0; round < 4; round += 1) rounds.push(await syncRound(app, mailbox));
    return [...roundFigures(rounds), batchFigure(mailbox), await nothingNewFigure(app, mailbox)];
  } finally {
    await app.saveConfig({ emailProvider, gmailEmail, gmailAppPassword: '' });
    for (const table of ['_mail_places', '_mail_pending']) app.store.rawRun(`DELETE FROM ${table} WHERE account = ?`, [mailbox.email]);
    app.store.rawRun("DELETE FROM email WHERE data ->> '$.accountEmail' = ?", [mailbox.email]);
    mailbox.close();
    await app.close();
  }
}

const sync = (app: App): Promise<unknown> => app.use(mailSync)._inboxSyncAll(app.loadConfig());

async function syncRound(app: App, mailbox: TestMailbox): Promise<Round> {
  const round = app.store.count('email');
  for (let at = 0; at < mails; at += 1) {
    const head = `Message-ID: <${round}-${at}@bench>\r\nFrom: Ann Lee <ann${at}@firm${at}.example>\r\nTo: bench@quill.example\r\nSubject: Offer ${at}`;
    mailbox.deliver(`${head}\r\nContent-Type: text/html; charset=utf-8\r\n\r\n${letter}`);
  }
  const asked = mailbox.commands.length;
  const synced = timed(() => sync(app));
  // The mailbox starts a program for its connection, which holds the thread that the two share here.
  while (mailbox.commands.length === asked) await wait(1);
  const held = watchHolds();
  const ours = await synced;
  return { held: held(), ours, floor: await timed(() => fetchNewest(app)), memory: memoryInUse() };
}

function fetchNewest(app: App): Promise<void> {
  const [account] = imapAccounts(app.loadConfig());
  return withConnection(account!.options, async (client) => {
    const { exists } = await client.mailboxOpen('INBOX');
    for (let at = exists - mails + 1; at <= exists; at += 12) await client.fetchAll(`${at}:${Math.min(at + 11, exists)}`, { source: true });
  });
}

function memoryInUse(): number {
  setFlagsFromString('--expose-gc');
  (runInNewContext('gc') as () => void)();
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
}

function roundFigures(rounds: readonly Round[]): Figure[] {
  const [ours, floor] = [median(rounds.map((round) => round.ours)), median(rounds.map((round) => round.floor))];
  const each = (time: number): string => `${(time / mails).toFixed(2)} ms`;
  const [first, last] = [rounds[0]!, rounds.at(-1)!];
  const sent = (rounds.length - 1) * mails * letter.length;
  const grown = Math.max(0, last.memory - first.memory);
  const mb = (bytes: number): string => `${(bytes / 1e6).toFixed(1)} MB`;
  return [
    {
      what: 'a new mail is stored and filed, beside fetching it',
      ours: each(ours),
      floor: each(floor),
      value: ours / floor,
      target: { atMost: 4 },
    },
    {
      what: `the longest hold while ${mails} mails come in`,
      ours: `${ms(ours)} in all`,
      value: median(rounds.map(({ held }) => held)),
      unit: 'ms',
      target: { atMost: 15 },
    },
    {
      what: 'memory that stays in use, beside the size of the mails',
      ours: mb(grown),
      floor: mb(sent),
      value: grown / sent,
      target: { atMost: 0.2 },
    },
  ];
}

/** How many mails the longest command asked for. */
function batchFigure({ commands }: TestMailbox): Figure {
  const sizes = commands.flatMap((command) => {
    const [, set] = /UID FETCH ([\d,:]+) .*BODY/i.exec(command) ?? [];
    return set ? [set.split(',').reduce((sum, range) => sum + sizeOf(range), 0)] : [];
  });
  return {
    what: 'mails read with one command, at most',
    ours: `${sizes.length} commands`,
    value: Math.max(...sizes),
    unit: 'mails',
    target: { atMost: 12 },
  };
}

function sizeOf(range: string): number {
  const [from = 0, to = from] = range.split(':').map(Number);
  return Math.abs(to - from) + 1;
}

/** The questions that follow the sign-in when nothing is new. */
async function nothingNewFigure(app: App, mailbox: TestMailbox): Promise<Figure> {
  await sync(app);
  mailbox.commands.length = 0;
  await sync(app);
  const asked = mailbox.commands.filter((command) => !/ (CAPABILITY|ID|NAMESPACE|ENABLE|LIST|LSUB|LOGOUT)\b/.test(command));
  const folders = new Set(asked.map((command) => /"?(INBOX|Sent)"?/.exec(command)?.[1]));
  return {
    what: 'questions for each folder when nothing is new',
    ours: String(asked.length),
    floor: String(folders.size),
    value: asked.length / folders.size,
    target: { atMost: 1 },
  };
}
