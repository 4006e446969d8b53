/** A list of any length, read from the server a page at a time. */
import { ask } from '#core/page/ask.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { listMessages, listRowIds, type ListQuery } from '../../shared/routes.ts';
import { inbox } from '../state.ts';
import { refreshed, takeIdentities } from './loaded.ts';

const pageSize = 100;

export interface Paged {
  query: ListQuery;
  total: number;
  /** The ids of each row's messages, at the row's place; a gap where they are not here yet. */
  rows: (string[] | undefined)[];
  /** The place of each row that is here, by the id that heads it. */
  places: Map<string, number>;
  messages: Map<string, InboxMessage>;
  /** The names of the listed mail's accounts. */
  accounts: Map<string, string>;
}

export function emptyList(query: ListQuery): Paged {
  return { query, total: 0, rows: [], places: new Map(), messages: new Map(), accounts: new Map() };
}

function takeRows(list: Paged, offset: number, rows: readonly string[][]): void {
  rows.forEach((ids, at) => {
    list.rows[offset + at] = ids;
    list.places.set(ids[0] ?? '', offset + at);
  });
}

/** Reads the pages that hold the rows from one place up to another. Throws the server's sentence. */
export async function readRows(list: Paged, from: number, to: number): Promise<void> {
  const offset = Math.floor(from / pageSize) * pageSize;
  const limit = Math.max(1, Math.ceil((to - offset) / pageSize)) * pageSize;
  const answer = await ask(listMessages, { ...list.query, lite: 1, offset, limit });
  if (!answer.ok) throw new Error(answer.error);
  takeIdentities(answer);
  list.total = answer.total;
  takeRows(list, offset, answer.rows);
  for (const message of refreshed(answer.messages, inbox._inboxFlatMsgs)) list.messages.set(message.id, message);
  for (const { id, name } of answer.companies) list.accounts.set(id, name);
}

/** The ids of the rows from one place up to another, which the server gives without their messages. */
export async function readRowIds(list: Paged, from: number, to: number): Promise<string[][]> {
  const held = Array.from({ length: to - from }, (_, at) => list.rows[from + at]);
  if (held.every((ids) => ids !== undefined)) return held;
  const answer = await ask(listRowIds, { ...list.query, offset: from, limit: to - from });
  if (!answer.ok) throw new Error(answer.error);
  takeRows(list, from, answer.rows);
  return answer.rows;
}
