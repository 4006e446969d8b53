// A manager has one page: what the installs of an organization publish for them stands on it together, each with its own accounts.
import type { Act } from '#zones/hub/shared/acts.ts';
import { byOwner } from '#zones/hub/shared/operations.ts';
import type { QaEntry, ZonePayload } from '#zones/hub/shared/payload.ts';
import type { Work, WorkAccount } from '#zones/hub/shared/work.ts';
import type { AskBundle } from '#zones/hub/shared/extras.ts';
import type { Caller } from '../callers.ts';
import { Refusal, type Cloud } from '../cloud.ts';
import { findRoom, type Room } from './room.ts';

const mostRows = 60;
const mostWeek = 12;

export interface Page {
  payload: ZonePayload;
  /** The chat's bundle; absent where the publish says nothing of it. */
  ask?: object | null | undefined;
}
interface Part {
  owner: string;
  payload: string;
  ask: string | null;
}

/** The manager whom a page is for; empty for every other kind of page. */
function managerOf({ work, viewers = {} }: ZonePayload): string {
  // What a demonstration makes up joins nobody's figures.
  if (work?.lens !== 'manager' || work.demo) return '';
  return (
    Object.values(viewers)
      .find(({ kind }) => kind !== 'sender')
      ?.email?.toLowerCase() ?? ''
  );
}

const partsOf = ({ db }: Cloud, token: string): Part[] =>
  db.prepare<[string], Part>('SELECT owner, payload, ask FROM room_parts WHERE room = ? ORDER BY rowid').all(token);

function areColleagues({ db }: Cloud, { email, installId }: Caller, other: string): boolean {
  const sql = `SELECT 1 FROM organization_members own JOIN organization_members theirs USING (orgId)
    WHERE own.installId = ? AND own.email = ? AND theirs.email = ? AND own.status = 'active' AND theirs.status = 'active'`;
  return db.prepare(sql).get(installId, email, other) !== undefined;
}

/** Whether the owner of a page lets the caller see what its readers do. Who was deactivated in their organization does no more. */
export function isFollower({ db }: Cloud, { email }: Caller, token: string): boolean {
  const sql = `SELECT 1 FROM room_grants JOIN rooms ON token = room WHERE room = @token AND email = @email AND NOT EXISTS (
    SELECT 1 FROM organization_members AS own JOIN organization_members AS theirs USING (orgId)
      WHERE theirs.email = rooms.owner AND theirs.status = 'active' AND own.email = @email
      GROUP BY orgId HAVING max(own.status = 'active') = 0)`;
  return db.prepare(sql).get({ token, email }) !== undefined;
}

/** The page that a colleague of the caller publishes for the same manager. */
export function managersRoom(cloud: Cloud, caller: Caller, payload: ZonePayload): Room | undefined {
  const manager = managerOf(payload);
  if (!manager) return undefined;
  const found = cloud.db
    .prepare<[string], { room: string; owner: string }>('SELECT room, owner FROM room_parts WHERE reader = ?')
    .all(manager);
  const theirs = found.find(({ owner }) => owner !== caller.email && areColleagues(cloud, caller, owner));
  const room = theirs && findRoom(cloud, theirs.room);
  return room?.downAt === '' ? room : undefined;
}

/** A room of the caller's own, or one that shows what they publish too. */
export function sharedRoom(cloud: Cloud, { email }: Caller, token: string): Room {
  const room = findRoom(cloud, token);
  const isIn =
    room && (room.owner === email || cloud.db.prepare('SELECT 1 FROM room_parts WHERE room = ? AND owner = ?').get(token, email));
  if (!isIn) throw new Refusal(404, 'room not found');
  return room;
}

type ListKey = 'senders' | 'todos' | 'suggested' | 'sharedDocs' | 'requests' | 'targetAsks' | 'updates';
type Item<Key extends ListKey> = NonNullable<Work[Key]>[number];

/** The lists of all, each entry once: what two installs both hold counts as the first tells it. */
function joined<Key extends ListKey>(works: readonly Work[], key: Key, idOf: (item: Item<Key>) => unknown): Item<Key>[] {
  const all = works.flatMap((work) => (work[key] ?? []) as Item<Key>[]);
  return [...new Map(all.toReversed().map((item) => [idOf(item), item])).values()].toReversed();
}

/** An account that several work stands there once, under all of their names. */
function mergedAccounts(works: readonly Work[]): WorkAccount[] {
  const byAccount = Map.groupBy(
    works.flatMap(({ accounts = [] }) => accounts),
    ({ cid }) => cid,
  );
  return [...byAccount.values()].flatMap(([first, ...same]) => {
    const colleagues = same.flatMap(({ sender }) => sender ?? []);
    return first ? { ...first, ...(colleagues.length > 0 && { colleagues }) } : [];
  });
}

/** What stands in several lists comes once: colleagues who work one account tell the same of it. */
function onceEach<Item>(lists: readonly (readonly Item[])[], idOf: (item: Item) => string): Item[] {
  const known = new Set<string>();
  return lists.flatMap((list) => {
    const fresh = list.filter((item) => !known.has(idOf(item)));
    for (const item of fresh) known.add(idOf(item));
    return fresh;
  });
}

function mergedLists(works: readonly Work[]): NonNullable<Work['lists']> {
  const names = ['current', 'previous', 'pipeline', 'won', 'lost'] as const;
  return Object.fromEntries(
    names.map((name) => {
      const rows = onceEach(
        works.map(({ lists }) => lists?.[name] ?? []),
        (row) => JSON.stringify(row),
      );
      if (name === 'pipeline') rows.sort((a, b) => (b.amount ?? 0) - (a.amount ?? 0));
      if (name === 'won' || name === 'lost') rows.sort((a, b) => (b.at ?? '').localeCompare(a.at ?? ''));
      return [name, rows.slice(0, mostRows)];
    }),
  );
}

/** Lanes that begin on another day are moved to the first one's. */
function mergedTimeline(works: readonly Work[]): Work['timeline'] {
  const timelines = works.flatMap(({ timeline }) => timeline ?? []);
  const [first] = timelines.toSorted((a, b) => b.from.localeCompare(a.from));
  if (!first) return undefined;
  const last = first.back + first.ahead;
  const lanesOf = timelines.map(({ from, lanes: own }) => {
    const late = Math.round((Date.parse(first.from) - Date.parse(from)) / 86_400_000);
    return own.map((lane) => ({
      ...lane,
      ev: lane.ev.flatMap(([day, ...rest]) =>
        day - late >= 0 && day - late <= last ? [[day - late, ...rest] as (typeof lane.ev)[number]] : [],
      ),
    }));
  });
  return { ...first, lanes: onceEach(lanesOf, ({ cid }) => cid) };
}

/** Whoever of them answers a question, and if two do, both are read. */
function mergedAnswers(pages: readonly ZonePayload[]): QaEntry[] {
  const answersOf = ({ answers, a, name, answeredAt: at }: QaEntry): NonNullable<QaEntry['answers']> =>
    answers?.length ? answers : [{ a, name, at }];
  const byQuestion = Map.groupBy(
    pages.flatMap(({ qa = [] }) => qa),
    ({ at, q }) => at || q,
  );
  return [...byQuestion.values()].map((entries) =>
    entries.length === 1 ? entries[0]! : { ...entries[0], answers: entries.flatMap(answersOf) },
  );
}

/** What the others who publish on a page have answered there, so that no question waits for the caller that was answered already. */
export function colleaguesAnswers(cloud: Cloud, { email }: Caller, token: string): Act[] {
  return partsOf(cloud, token)
    .filter(({ owner }) => owner !== email)
    .flatMap(({ payload }) => (JSON.parse(payload) as ZonePayload).qa ?? [])
    .flatMap(({ at = '', a = '', name }): Act[] => (at && a ? [{ kind: 'answer', by: byOwner, at, qid: at, text: a, name }] : []));
}

function merged(pages: readonly ZonePayload[]): ZonePayload {
  const [first] = pages;
  if (!first || pages.length === 1) return first ?? {};
  const works = pages.map(({ work = {} }) => work);
  return {
    ...first,
    title: 'The team’s deals',
    team: pages.flatMap(({ sharedBy }) => (sharedBy ? { name: sharedBy.name, email: sharedBy.email } : [])),
    viewers: Object.assign({}, ...pages.toReversed().map(({ viewers }) => viewers)),
    blocks: pages.flatMap(({ blocks = [] }) => blocks),
    ask: pages.find(({ ask }) => ask)?.ask,
    qa: mergedAnswers(pages),
    work: {
      ...works[0],
      accounts: mergedAccounts(works),
      senders: joined(works, 'senders', ({ email, name }) => email || name),
      // A to-do on no account is filed by every install, under the key that the page gave it.
      todos: joined(works, 'todos', ({ key, id }) => key || id),
      suggested: joined(works, 'suggested', ({ id }) => id),
      sharedDocs: joined(works, 'sharedDocs', ({ name }) => name),
      requests: joined(works, 'requests', ({ key, id }) => key || id),
      targetAsks: joined(works, 'targetAsks', ({ id }) => id),
      updates: joined(works, 'updates', ({ id }) => id).toSorted((a, b) => b.at.localeCompare(a.at)),
      week: onceEach(
        works.map(({ week = [] }) => week),
        ({ at, label, cid }) => JSON.stringify([at, label, cid]),
      )
        .sort((a, b) => a.at.localeCompare(b.at))
        .slice(0, mostWeek),
      lists: mergedLists(works),
      timeline: mergedTimeline(works),
      visits: Math.max(...works.map(({ visits = 0 }) => visits)),
    },
  };
}

/** The chat answers from what all of them know. */
function mergedAsk(parts: readonly Part[]): object | null {
  const bundles = parts.flatMap(({ ask }) => (ask ? (JSON.parse(ask) as AskBundle) : []));
  return bundles[0] ? { ...bundles[0], know: bundles.flatMap(({ know }) => know ?? []) } : null;
}

function pageOf(cloud: Cloud, room: Room): Page {
  const parts = partsOf(cloud, room.token);
  const payload = merged(parts.map((part) => JSON.parse(part.payload) as ZonePayload));
  // A build is known by its time, so no two of them may share one.
  const after = Date.parse(room.build) + 1 || 0;
  return { payload: { ...payload, publishedAt: new Date(Math.max(cloud.now(), after)).toISOString() }, ask: mergedAsk(parts) };
}

/** Takes in what the caller publishes, and gives the page as it then stands; any other kind of page stays as it was sent. */
export function takePart(cloud: Cloud, room: Room, { email }: Caller, { payload, ask }: Page): Page {
  const manager = managerOf(payload);
  if (!manager) return { payload, ask };
  const { db } = cloud;
  db.prepare(
    `INSERT INTO room_parts (room, owner, reader, payload, ask) VALUES (?, ?, ?, ?, ?)
      ON CONFLICT DO UPDATE SET reader = excluded.reader, payload = excluded.payload, ask = iif(?, ask, excluded.ask)`,
  ).run(room.token, email, manager, JSON.stringify(payload), ask ? JSON.stringify(ask) : null, Number(ask === undefined));
  return partsOf(cloud, room.token).length > 1 ? pageOf(cloud, room) : { payload, ask };
}

/** Takes the caller's part off a page; nothing is left where it was the only one. */
export function leavePage(cloud: Cloud, room: Room, { email }: Caller): Page | undefined {
  cloud.db.prepare('DELETE FROM room_parts WHERE room = ? AND owner = ?').run(room.token, email);
  const [next] = partsOf(cloud, room.token);
  if (!next) return undefined;
  if (room.owner === email) cloud.db.prepare('UPDATE rooms SET owner = ? WHERE token = ?').run(next.owner, room.token);
  return pageOf(cloud, room);
}

/** Whose documents a page can show. */
export function publishersOf(cloud: Cloud, { token, owner }: Room): string[] {
  return [...new Set([owner, ...partsOf(cloud, token).map((part) => part.owner)])];
}
