import type { FetchMessageObject, ImapFlow } from 'imapflow';
import { pause } from '#core/server/pause.ts';
import { _imapParseMessage, type ParsedMessage } from '../mime/parse-message.ts';
import { readInParts } from './read-in-parts.ts';

/** Messages asked for in one command. */
export const BATCH: number = 12;
/** Longer messages are read part by part, so that no large file has to be held in memory. */
const readWhole = 512 * 1024;

export interface ReadMessage {
  uid: number;
  message: ParsedMessage;
  flags: Set<string>;
  /** When the mailbox took it in. */
  receivedAt: Date;
}

/** Reads whole messages and hands each over before the next is read; the server's other work goes on meanwhile. */
export async function readMessages(client: ImapFlow, uids: string[], take: (read: ReadMessage) => Promise<unknown>): Promise<void> {
  const long: FetchMessageObject[] = [];
  const query = { uid: true, flags: true, size: true, internalDate: true, source: { start: 0, maxLength: readWhole } };
  for await (const { source, ...found } of client.fetch(uids.join(), query, { uid: true })) {
    const isWhole = source && source.length >= (found.size ?? 0);
    const message = isWhole && _imapParseMessage(source);
    await pause();
    if (message) await take({ ...about(found), message });
    else long.push(found);
    await pause();
  }
  for (const found of long) {
    const message = await readInParts(client, found.uid, readWhole);
    if (message) await take({ ...about(found), message });
  }
}

function about({ uid, flags, internalDate }: FetchMessageObject): Pick<ReadMessage, 'uid' | 'flags' | 'receivedAt'> {
  const receivedAt = new Date(internalDate ?? NaN);
  return { uid, flags: flags ?? new Set(), receivedAt: isNaN(receivedAt.getTime()) ? new Date() : receivedAt };
}
