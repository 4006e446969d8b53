import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { keepAliveTimeout, refuseBroken } from '#core/server/http/server.ts';
import { makeJobs, within } from '#core/server/jobs.ts';
import { openCallers } from './callers.ts';
import type { Cloud, CloudService } from './cloud.ts';
import { makeSendMail } from './mail.ts';
import { answerRequests } from './requests.ts';

export interface CloudSettings {
  /** The SQLite file that holds all of its state. */
  file: string;
  /** 0 takes any free one. */
  port: number;
  /** This computer alone when absent. */
  host?: string;
  /** Where people outside reach it; where it listens when absent. */
  address?: string;
  smtp?: string;
  /** The sender of its mail. */
  from?: string;
  /** The settings of single services, by name. */
  more?: Record<string, string | undefined>;
  log?(line: string): void;
}

const longestAnswerMs = 20_000;

/** A mail server that refuses a mail quotes whom it was for. The log keeps the domain, which tells the host where to ask. */
const withoutPeople = (line: string): string => line.replace(/[\p{L}\p{N}._%+'’-]+(?=@[\p{L}\p{N}.-]+\.\p{L}{2})/gu, '…');

const pages = join(import.meta.dirname, '../../dist/pages');

/** The pages as they are now: the next build, which empties their folder first, is for the next start. */
function readPages(): ReadonlyMap<string, string> {
  const files = existsSync(pages) ? readdirSync(pages) : [];
  return new Map(files.map((file) => [file, readFileSync(join(pages, file), 'utf8')]));
}

/**
 * Installs ask for what came after the last number that they saw. Once a backup was put back, numbers that they know would
 * be given again and pass them by, so each start goes on from the clock: a hundred for each second, in twelve digits.
 */
function numberOnFromClock(db: Database.Database): void {
  const last = Math.floor(Date.now() / 10);
  const numbered = db.prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND sql LIKE '%AUTOINCREMENT%'").pluck().all();
  for (const name of numbered) {
    const raised = db.prepare('UPDATE sqlite_sequence SET seq = max(seq, ?) WHERE name = ?').run(last, name);
    if (!raised.changes) db.prepare('INSERT INTO sqlite_sequence (name, seq) VALUES (?, ?)').run(name, last);
  }
}

/** Takes no new connections; what was asked before is answered, unless that takes longer than whoever restarts the cloud would wait. */
async function endOnceAnswered(server: Server): Promise<void> {
  const closed = new Promise<void>((done) => server.close(() => done()));
  // A caller keeps its connection after the answer.
  const leaving = setInterval(() => server.closeIdleConnections(), 20);
  await within(longestAnswerMs, closed);
  clearInterval(leaving);
  server.closeAllConnections();
  await closed;
}

export async function startCloud(services: CloudService[], settings: CloudSettings): Promise<Cloud> {
  const { file, port, host = '127.0.0.1', from: sender = 'zovira <zovira@localhost>', log: write = (line) => console.log(line) } = settings;
  const log = (line: string): void => write(withoutPeople(line));
  const server = createServer({ keepAliveTimeout }).on('clientError', refuseBroken).listen(port, host);
  await once(server, 'listening');
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  const db = new Database(file);
  db.pragma('journal_mode = WAL');
  for (const { tables } of services) db.exec(tables ?? '');
  numberOnFromClock(db);
  const address = (settings.address ?? `http://127.0.0.1:${(server.address() as AddressInfo).port}`).replace(/\/+$/, '');
  const jobs = makeJobs(log);
  const built = readPages();
  const cloud: Cloud = {
    db,
    address,
    log,
    callers: openCallers(db),
    readdress: db.transaction((moved) => {
      for (const { readdress = [] } of services) for (const statement of readdress) db.prepare(statement).run(moved);
    }),
    leftOrganization(person) {
      for (const service of services) service.leftOrganization?.(person, cloud);
    },
    sender,
    sendMail: makeSendMail(settings.smtp, sender),
    page: (name) => built.get(`${name}.html`) ?? readFileSync(join(pages, `${name}.html`), 'utf8'),
    setting: (name) => settings.more?.[name] || undefined,
    now: () => Date.now(),
    every: jobs.every,
    async close() {
      await Promise.all([endOnceAnswered(server), jobs.stop()]);
      db.close();
    },
  };
  const endpoints = services.flatMap((service) => service.endpoints);
  server.on('request', answerRequests(endpoints, cloud));
  for (const service of services) service.start?.(cloud);
  return cloud;
}
