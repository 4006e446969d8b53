import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { openConfig } from '#core/server/config/open.ts';
import { ownHome } from '#core/server/home-folder.ts';
import type { Store } from '#core/server/store.ts';
import { openStore } from '#core/server/store/open.ts';
import { makeBook, type Entry, type Row, type Size } from './book.ts';
import { emailOf } from './companies.ts';
import { writeDocumentFiles } from './documents.ts';
import { county } from './patch.ts';
import { faceOf } from './pictures.ts';
import { colleagues, own } from './words.ts';

const atOnce = 200;
const introduction = [
  'Subject: The cold rooms at {{Company}}',
  'Content-Type: text/html; charset=utf-8',
  '',
  '<p>Hello {{FirstName}},</p><p>Who hears of it when a cold room warms up at night? I could show you in twenty minutes.</p>',
].join('\r\n');

function insert(store: Store, rows: Row[]): void {
  const [first] = rows;
  if (!first) return;
  store.ensureTable(first.table);
  const places = rows.map(() => '(?, ?)').join(', ');
  store.rawRun(
    `INSERT INTO "${first.table}" (id, data) VALUES ${places}`,
    rows.flatMap(({ record }) => [record.id, JSON.stringify(record)]),
  );
}

/**
 * Writes rows as the store keeps them, but many at a time and without an audit row for each: a book of this age would
 * have forgotten most of those.
 */
function writeAll(store: Store, entries: Iterable<Entry>): void {
  const waiting = new Map<string, Row[]>();
  store.rawExec('BEGIN');
  for (const entry of entries) {
    if ('link' in entry) {
      void store.link(...entry.link);
      continue;
    }
    const rows = waiting.get(entry.table) ?? [];
    waiting.set(entry.table, rows);
    if (rows.push(entry) === atOnce) insert(store, rows.splice(0));
  }
  for (const rows of waiting.values()) insert(store, rows);
  store.rawExec('COMMIT');
}

/** Switched off, so that nothing tries to start it. */
const wiki = { id: 'team_wiki', name: 'Team wiki', command: 'team-wiki-mcp', args: [], env: {}, enabled: false, from: 'claude-desktop' };

function settings(): object {
  const { name: userName = '', role: userTitle } = colleagues[0] ?? {};
  const avatar = faceOf(userName);
  return {
    userName,
    userTitle,
    booking: {
      enabled: true,
      windows: [1, 2, 3, 4, 5].map((dow) => ({ dow, start: '09:00', end: dow === 5 ? '12:00' : '15:00' })),
      location: 'By phone: I call you',
    },
    userEmail: emailOf(userName, own.domain),
    companyName: own.name,
    orgName: own.name,
    mcpServers: [wiki],
    quotaAmount: 240_000,
    quotaPeriod: 'year',
    commissionRate: 8,
    commissionAccel: 12,
    countySources: [county],
    tourSeen: true,
    setupPackSkipped: true,
    ...(avatar && { avatar }),
  };
}

/** Fills a data folder that holds no book yet. */
export async function writeBook(dataDir: string, size: Size, now: Date = new Date()): Promise<void> {
  await openConfig(dataDir).save(settings());
  const store = openStore(dataDir);
  try {
    if (store.count('company')) throw new Error(`${dataDir} holds a book already`);
    writeAll(store, makeBook(size, now));
  } finally {
    store.close();
  }
  for (const folder of ['Desktop', 'Downloads']) await mkdir(join(ownHome(dataDir), folder), { recursive: true });
  await mkdir(join(dataDir, 'Emails'), { recursive: true });
  await writeFile(join(dataDir, 'Emails', 'Introduction.eml'), introduction);
  await writeDocumentFiles(dataDir);
}
