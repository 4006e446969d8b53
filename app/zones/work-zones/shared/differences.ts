/** The entries that tell how a page differs from the one before it. */
import { isOpen } from '#book/deals/shared/stages.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { UpdateEntry, WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { Work, WorkAccount, WorkFact, WorkMeeting, WorkTodo } from '#zones/hub/shared/work.ts';
import { momentOf } from './meetings.ts';
import { countedText, dayText, forPage, forYou, meetingKey, settleMail, snapOf, tidy, type AccountSnap, type Snapshot } from './updates.ts';

const mostKept = 300;
const longestText = 260;
/** How many of its meetings ahead and held an account's row lists. */
export const mostAhead = 6;
export const mostHeld = 12;
/** How many tasks an account offers to the page's reader. */
export const mostOffered = 6;

type Told = Pick<UpdateEntry, 'kind' | 'text'> & Partial<UpdateEntry>;

function dealChanges({ opps = [], closed = [] }: WorkAccount, before: AccountSnap, since: string): Told[] {
  const wasOpen = (id: string): boolean => Object.hasOwn(before.opps, id);
  // A deal that was imported with its close long past is no news.
  const ended = closed.filter(
    ({ id, at }) => !before.closed.includes(id) && (wasOpen(id) || (at ?? '').slice(0, 10) >= since.slice(0, 10)),
  );
  const others = opps.filter((deal) => !closed.some(({ id }) => id === deal.id) && (isOpen(deal) || wasOpen(deal.id)));
  return [
    ...ended.map(({ name, won, at }) => ({
      kind: won ? 'deal_won' : 'deal_lost',
      text: `${name} was ${won ? 'won' : 'lost'}`,
      ...(at && { on: at }),
    })),
    ...others.flatMap(({ id, name = 'Deal', stage = '', closeDate = '' }): Told[] => {
      const was = before.opps[id];
      // Where the list was full, a deal that it did not hold may be an old one.
      if (!was) return before.oppsFull ? [] : [{ kind: 'deal_new', text: `New deal: ${name}${stage && ` (${stage})`}` }];
      if (was.stage !== stage)
        return [{ kind: 'deal_stage', text: `${name} moved from ${was.stage || 'no stage'} to ${stage || 'no stage'}` }];
      return was.closeDate !== closeDate && closeDate && isOpen({ stage })
        ? [{ kind: 'deal_date', text: `${name} now closes ${dayText(closeDate)}` }]
        : [];
    }),
  ];
}

/** The meetings that the list before lacked. One beyond the end of a full list was there already, out of sight. */
function newIn(
  list: readonly WorkMeeting[],
  before: string,
  most: number,
  isWithin: (time: number, known: number[]) => boolean,
): WorkMeeting[] {
  const known = before.split('|');
  const startOf = (key: string): string => key.slice(0, 16);
  const timeOf = (key: string): number => momentOf(startOf(key));
  const keys = new Set(list.map(meetingKey));
  // Under another name it is the same meeting.
  const renamed = new Set(known.filter((key) => !keys.has(key)).map(startOf));
  return list.filter((one) => {
    const key = meetingKey(one);
    return !known.includes(key) && !renamed.has(startOf(key)) && (known.length < most || isWithin(timeOf(key), known.map(timeOf)));
  });
}

const heldText = ({ label }: WorkMeeting): string => `Meeting held: ${label}`;
const bookedText = ({ label }: WorkMeeting): string => `Meeting booked: ${label}`;

function meetingChanges({ upcoming = [], held = [] }: WorkAccount, before: AccountSnap): Told[] {
  const past = newIn(held, before.held, mostHeld, (time, known) => time > Math.min(...known));
  const ahead = newIn(upcoming, before.up, mostAhead, (time, known) => time < Math.max(...known));
  return [
    ...past.map((one) => ({ kind: 'meeting_held', text: heldText(one), on: one.at })),
    ...ahead.map((one) => ({ kind: 'meeting_new', text: bookedText(one), on: one.at })),
  ];
}

/** The titles of the latest mails or notes that were not there before; mail of the night often comes in after the morning's build. */
function newTitles(facts: readonly WorkFact[], before: readonly string[] | undefined, since: string): string[] {
  const [oldest = ''] = before?.toSorted() ?? [since];
  return facts.filter(({ at = '' }) => at > oldest && !before?.includes(at)).map(({ title }) => cut(title, 320));
}

function countedChanges({ counts = {}, mailTop = [], noteTop = [] }: WorkAccount, { n, tops }: AccountSnap, since: string): Told[] {
  const more = (now = 0, was = 0): number => Math.max(0, now - was);
  const [nin, nout] = [more(counts.emailsIn, n.in), more(counts.emailsOut, n.out)];
  const [calls, notes] = [more(counts.calls, n.calls), more(counts.notes, n.notes)];
  const told = (kind: string, count: object, detail: string[] = []): Told => ({ kind, ...count, text: countedText(kind, count), detail });
  return [
    ...(nin + nout ? [told('mail', { nin, nout }, newTitles(mailTop, tops?.mail, since))] : []),
    ...(calls ? [told('call', { n: calls })] : []),
    ...(notes ? [told('note', { n: notes }, newTitles(noteTop, tops?.note, since).slice(0, 2))] : []),
  ];
}

const taskText = ({ text, subject }: WorkTodo): string => cut(forYou + (text || subject), longestText);

function todoChanges({ todos = [] }: WorkAccount, before: AccountSnap): Told[] {
  return (
    todos
      // One that moved up in a full list is an old one.
      .filter(({ own, id }) => !own && !before.todos.includes(id) && before.todos.length < mostOffered)
      .map((one) => ({ kind: 'todo', text: taskText(one), ...(one.due && { on: one.due }) }))
  );
}

function changesOf(account: WorkAccount, before: AccountSnap | undefined, since: string): Told[] {
  if (!before) return [{ kind: 'account_new', text: 'New on your page' }];
  return [
    ...dealChanges(account, before, since),
    ...meetingChanges(account, before),
    ...todoChanges(account, before),
    ...countedChanges(account, before, since),
  ];
}

/** Whether a meeting that was told of is still to come, and a task still the reader's: neither was called off, moved or done. */
function holds({ kind, on, text }: UpdateEntry, { upcoming = [], todos = [] }: WorkAccount, nowMs: number): boolean {
  if (kind === 'meeting_new') return momentOf(on) < nowMs || upcoming.length >= mostAhead || upcoming.some(({ at }) => at === on);
  const offered = todos.filter(({ own }) => !own);
  return kind !== 'todo' || offered.length >= mostOffered || offered.some((one) => text === taskText(one));
}

/** The entry with the names that its account and its meeting have now. */
function named(entry: UpdateEntry, { name, upcoming = [], held = [] }: WorkAccount): UpdateEntry {
  const { kind, on } = entry;
  const [meeting, another] = (kind === 'meeting_new' ? upcoming : kind === 'meeting_held' ? held : []).filter(({ at }) => at === on);
  const text = meeting && !another && (kind === 'meeting_new' ? bookedText : heldText)(meeting);
  return { ...entry, account: cut(name, 120), ...(text && { text: cut(text, longestText) }) };
}

/** The fields of the record after this page went up, and what the page itself tells of changes. */
export function noteChanges(
  zone: Pick<WorkZone, 'snap' | 'updates' | 'snapMailV' | 'publishedAt' | 'acks'>,
  work: Work,
  nowMs: number,
): { fields: Pick<WorkZone, 'updates' | 'snap' | 'snapMailV' | 'snapForOne'>; shown: NonNullable<Work['updates']> } {
  const before = zone.snap as Snapshot | undefined;
  const at = new Date(nowMs).toISOString();
  const by = work.senders?.[0]?.name ?? '';
  const told = (before ? (work.accounts ?? []) : []).flatMap((account) =>
    changesOf(account, before?.[account.cid], zone.publishedAt ?? '').map((one) => ({ account, one })),
  );
  const fresh = told.map(({ account, one }, place): UpdateEntry => ({
    id: `up-${nowMs.toString(36)}-${place.toString(36)}`,
    at,
    cid: account.cid,
    account: cut(account.name, 120),
    by: cut(by, 60),
    ...one,
    text: cut(one.text, longestText),
  }));
  const settled = settleMail(zone, fresh, nowMs);
  const onPage = new Map((work.accounts ?? []).map((account) => [account.cid, account]));
  const standing = [...settled.updates, ...settled.fresh].filter((entry) => {
    const account = onPage.get(entry.cid);
    return !account || holds(entry, account, nowMs);
  });
  const updates = standing.slice(-mostKept).map((entry): UpdateEntry => {
    const { gone: _, ...rest } = entry;
    const account = onPage.get(entry.cid);
    return account ? named(rest, account) : { ...rest, gone: true as const };
  });
  const unread = updates.filter(({ id, gone }) => !gone && !Object.hasOwn(zone.acks ?? {}, id));
  return { fields: { updates, snap: snapOf(work), snapMailV: settled.snapMailV }, shown: forPage(tidy(unread), nowMs) };
}
