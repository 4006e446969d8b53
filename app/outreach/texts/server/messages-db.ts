/**
 * Reads the database of the Messages app, and never writes it or keeps a copy. A statement is built only from digits and
 * row ids that were made here.
 */
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { homeFolder } from '#core/server/home-folder.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import { _phoneNormalize, lastTen } from '../shared/phone.ts';
import type { TextLine } from '../shared/routes.ts';

export const CACHE_MS = 60_000;
export const messagesFolder = (app: App): string => join(homeFolder(app), 'Library/Messages');

export interface MessagesDb {
  /** Whether it can be read: only on a Mac, and with Full Disk Access. */
  _smsDbProbe(): Promise<boolean>;
  /** Null when the statement failed. */
  query<Row>(statement: string, patienceMs?: number): Promise<Row[] | null>;
}
export const messagesDb: Service<MessagesDb> = service('the Messages database');

export function makeMessagesDb(app: App): MessagesDb {
  const programs = app.use(systemPrograms);
  let probe: { at: number; canRead: Promise<boolean> } | undefined;
  async function query<Row>(statement: string, patienceMs = 15_000): Promise<Row[] | null> {
    const ran = await programs.run('/usr/bin/sqlite3', ['-readonly', '-json', join(messagesFolder(app), 'chat.db'), statement], {
      patienceMs,
    });
    try {
      return ran.ok ? JSON.parse(ran.stdout) : null;
    } catch {
      return [];
    }
  }
  return {
    query,
    async _smsDbProbe() {
      if (programs.platform !== 'darwin') return false;
      // A constant alone would be answered without a look at the file.
      if (!probe || app.now() - probe.at >= CACHE_MS)
        probe = { at: app.now(), canRead: query('SELECT 1 FROM sqlite_master LIMIT 1').then(Boolean) };
      return probe.canRead;
    },
  };
}

const plain = (words: string): string => words.replaceAll('\ufffc', '').trim();

/** The words in an archived attributed string, where newer systems keep them alone. */
export function _appleAttrText(hex: string): string {
  const bytes = Buffer.from(hex, 'hex');
  const named = bytes.indexOf('NSString');
  if (named >= 0) {
    const after = named + 'NSString'.length;
    const start = after + bytes.subarray(after, after + 12).indexOf('+') + 1;
    const width = bytes[start] === 0x81 ? 2 : bytes[start] === 0x82 ? 4 : 0;
    if (width && start + width >= bytes.length) return '';
    const [from, length] = [start + 1 + width, width ? bytes.readUIntLE(start + 1, width) : (bytes[start] ?? 0)];
    const fits = length > 0 && from + length <= bytes.length;
    // The mark of an attachment alone is a whole message without words.
    if (fits) return plain(bytes.toString('utf8', from, from + length));
  }
  const runs = bytes
    .toString('latin1')
    .split(/[^ -~]/)
    .map((run) => run.trim());
  return runs.reduce((longest, run) => (run.length > Math.max(2, longest.length) ? run : longest), '').slice(0, 4000);
}

const appleEpoch = Date.UTC(2001, 0, 1);

/** The database counts from 2001: in nanoseconds, and on old systems in seconds. */
export function _smsWhen(date: unknown): string {
  const count = Number(date);
  const time = new Date(appleEpoch + (count > 1e11 ? count / 1e6 : count * 1000));
  return count > 0 && !Number.isNaN(time.getTime()) ? time.toISOString() : '';
}

export interface Message {
  id: number;
  date: number;
  mine: number;
  text: string;
  body: string;
  service: string;
  handle: string | null;
}
/** The start of every statement for messages; `m` is the message and `h` its handle. */
export const selectMessages = `SELECT m.ROWID AS id, m.date, m.is_from_me AS mine, IFNULL(m.text, '') AS text, hex(m.attributedBody) AS body,
  IFNULL(m.service, '') AS service, h.id AS handle FROM message m LEFT JOIN handle h ON h.ROWID = m.handle_id`;

/** What somebody says in a group is no part of their own conversation, which would hold no answer to it. */
export const inNoGroup = `NOT EXISTS
  (SELECT 1 FROM chat_message_join j JOIN chat c ON c.ROWID = j.chat_id WHERE j.message_id = m.ROWID AND c.style = 43)`;

export function lineOf({ id, date, mine, text, body }: Message): Required<TextLine> & { id: string; text: string } {
  const words = plain(text.trim() || _appleAttrText(body));
  return { id: String(id), at: _smsWhen(date), fromMe: Boolean(mine), text: words, attachment: !words };
}

/** What a handle is matched by. An address is no number, and neither is a foreign one that ends like an American one. */
export function numberOf(handle: string): string {
  return handle.includes('@') || (/^\+(?!1)/.test(handle.trim()) && !_phoneNormalize(handle))
    ? handle.replace(/[\s()-]/g, '')
    : lastTen(handle);
}

export async function handlesOf({ query }: MessagesDb, fits: (number: string) => boolean): Promise<number[]> {
  const all = (await query<{ row: number; id: string }>('SELECT ROWID AS row, id FROM handle')) ?? [];
  return all.filter(({ id }) => fits(numberOf(String(id)))).map(({ row }) => Number(row));
}

export function heldTo(limit: unknown, otherwise: number, most: number): number {
  const asked = Number.parseInt(String(limit));
  return Math.min(most, Math.max(1, Number.isNaN(asked) ? otherwise : asked));
}
