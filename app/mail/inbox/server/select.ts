/** Which messages a list holds, and in which order. All of it is told from the mail index, without reading a message. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { findable, searched, unaccented } from '#core/shared/searched.ts';
import { textSearch } from '#book/search/server/door.ts';
import { inboxLists } from '#mail/mailbox/server/door.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { _win, isInWindow, type DayWindow } from '#mail/mailbox/shared/search-window.ts';
import { allMailKey, flaggedFolder } from '../shared/bucket.ts';
import type { FlatTab, ListQuery } from '../shared/routes.ts';
import { sortKeyOf } from '../shared/sort-key.ts';
import { conversations } from './conversations.ts';

type Test = (mail: IndexedMail) => unknown;
/** The name of an account by its id. */
export type NameOf = (id: string) => string | undefined;

/** How many matches in the mails' texts a search takes, the newest first. */
const mostInTexts = 2000;

const tabTests: Record<FlatTab, Test> = {
  received: ({ dir, archived, done }) => dir === 'in' && !archived && !done,
  sent: ({ dir, archived, done }) => dir === 'out' && !archived && !done,
  archived: ({ archived }) => archived,
  all: () => true,
};

function placeTest({ companyId: key, by, folder = '', q }: ListQuery): Test {
  if (key !== allMailKey) return by === 'people' ? ({ pty, pok }) => pok && pty === key : ({ bk }) => bk === key;
  if (folder === flaggedFolder) return ({ flag }) => flag;
  return (mail) => q || mail.folder === folder;
}

interface Search {
  /** Apart from those that name a time. */
  words: string[];
  window?: DayWindow;
  /** Whether a heading holds all that was typed: "June Hale" and "the March invoice" stand for no time. */
  isNamedIn(heading: string): boolean;
}

function readSearch(q: string, now: Date): Search {
  const typed = q.toLowerCase().split(/\s+/).filter(Boolean);
  const words: string[] = [];
  let time: { word: string; window: DayWindow } | undefined;
  for (const word of typed) {
    const window = _win(word, words.at(-1), now);
    if (window && /^(?:last|this|in|from)$/.test(words.at(-1) ?? '')) words.pop();
    if (window) time = { word, window };
    else words.push(word);
  }
  if (!time) return { words, isNamedIn: () => false };
  const isTimeAlone = !words.length && /^(?:today|yesterday|week|month)$/.test(time.word);
  const whole = new RegExp(`(?<!\\p{L})${time.word}(?!\\p{L})`, 'u');
  const isNamedIn = (heading: string): boolean =>
    !isTimeAlone && typed.every((word) => heading.includes(searched(word))) && whole.test(heading);
  return { words, window: time.window, isNamedIn };
}

/** A mail matches by its text, or by its subject, its other party and its account together. */
async function searchTest(app: App, q: string, nameOf: NameOf): Promise<Test> {
  const { words, window, isNamedIn } = readSearch(q, new Date(app.now()));
  const terms = words.join(' ').match(/[\p{L}\p{M}\p{N}]+/gu);
  const inTexts = new Set(terms && (await app.use(textSearch).idsHolding(terms, ['email', 'email_send'], mostInTexts)));
  const plain = words.map(searched);
  return ({ id, at, subject, who, acct }) => {
    const heading = findable(`${subject} ${who} ${nameOf(acct) ?? ''}`);
    if (window && !isInWindow(at, window)) return isNamedIn(heading);
    return inTexts.has(id) || plain.every((word) => heading.includes(word));
  };
}

/** The messages of each conversation together; they come, and stay, the newest first. */
async function byConversation(app: App, mails: IndexedMail[]): Promise<IndexedMail[][]> {
  const keyOf = await app.use(conversations).keys();
  const rows = new Map<string, IndexedMail[]>();
  await eachInSteps(mails, (mail) => rows.get(keyOf(mail.id))?.push(mail) ?? rows.set(keyOf(mail.id), [mail]));
  return [...rows.values()];
}

/** Rows with equal keys stay the newest first. */
async function sorted(rows: IndexedMail[][], { sort = 'date', reverse }: ListQuery, nameOf: NameOf): Promise<IndexedMail[][]> {
  if (sort === 'date') return reverse ? rows.reverse() : rows;
  const keyed: { key: string; row: IndexedMail[] }[] = [];
  await eachInSteps(rows, (row) => {
    const { dir, who, subject, at, addr, acct } = row[0]!;
    const key = sortKeyOf({ dir, from: who, to: who, subject, at, contactEmail: addr }, sort, () => nameOf(acct));
    keyed.push({ row, key: unaccented(key) });
  });
  const way = reverse ? -1 : 1;
  return (await sortInSteps(keyed, (a, b) => (a.key < b.key ? -way : a.key > b.key ? way : 0))).map(({ row }) => row);
}

/** A list's rows, each the messages that it stands for. */
export async function selectRows(app: App, query: ListQuery, nameOf: NameOf): Promise<IndexedMail[][]> {
  const tests = [placeTest(query), tabTests[query.tab ?? 'all'], ...(query.q ? [await searchTest(app, query.q, nameOf)] : [])];
  const mails: IndexedMail[] = [];
  await eachInSteps(await app.use(inboxLists).mails(query.acct), (mail) => {
    if (tests.every((passes) => passes(mail))) mails.push(mail);
  });
  return sorted(query.threads ? await byConversation(app, mails) : mails.map((mail) => [mail]), query, nameOf);
}
