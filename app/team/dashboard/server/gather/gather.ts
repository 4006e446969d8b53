// What the team did in a stretch of time, from the records of this install and the journal of everyone else's. Nothing counts twice.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { activityTime, isAmongUs, type Activity } from '#book/notes/shared/activity.ts';
import type { JournalEntry, TeamEntry } from '#team/sync/shared/journal.ts';
import { team, type CallRow } from '../../shared/calls.ts';
import { repRow, type Counter, type RepRow } from '../../shared/reps.ts';
import type { Window } from '../../shared/windows.ts';
import { peopleOf, type People, type Rep } from '../roster.ts';
import { aboutFields, accountsOf, type Accounts } from './accounts.ts';
import { isDone, whenDone } from './activities.ts';
import { ownCalls } from './calls.ts';
import { isAdvance, teamDeals, type TeamDeal } from './deals.ts';
import { feedOf } from './feed.ts';
import { addEntry, noLists, ownLists, type Lists } from './lists.ts';
import { ms, within } from './values.ts';

export interface Gathered extends Lists {
  people: People;
  /** The busiest first. */
  reps: RepRow[];
  calls: CallRow[];
  /** All deals, of whatever time. */
  deals: TeamDeal[];
  entries: TeamEntry[];
}

/** What each rep did, as it is counted. */
class Tally {
  readonly #rows = new Map<string, RepRow>();

  rowOf({ key, name, email, installId }: Rep): RepRow {
    const row = this.#rows.get(key) ?? repRow({ name, email, installId });
    row.installId ||= installId;
    this.#rows.set(key, row);
    return row;
  }
  add(rep: Rep, counter: Counter, by = 1): void {
    this.rowOf(rep)[counter] += by;
  }
  /** Counts one thing, and when the rep was last at work. */
  addDone(rep: Rep, counter: Counter, at: number): void {
    this.add(rep, counter);
    this.noteSeen(rep, at);
  }
  noteSeen(rep: Rep, at: number): void {
    const row = this.rowOf(rep);
    row.lastAt = Math.max(row.lastAt, at);
  }
  busiestFirst(): RepRow[] {
    const done = ({ calls, meetingsHeld, emails, notes, opsNew, won }: RepRow): number =>
      calls + meetingsHeld + emails + notes + opsNew + won;
    return [...this.#rows.values()].toSorted((a, b) => b.wonAmount - a.wonAmount || done(b) - done(a) || a.name.localeCompare(b.name));
  }
}

/** The entries that are counted by their kind alone. */
const counterOfKind: { readonly [kind: string]: Counter } = {
  stop_signal: 'stops',
  lead_new: 'leadsNew',
  call_booked: 'callsBooked',
  activity: 'activities',
};

interface TheirEntry {
  entry: TeamEntry;
  rep: Rep;
}

function countCalls(tally: Tally, calls: readonly CallRow[], reps: readonly Rep[]): void {
  const byName = new Map(reps.map((rep) => [rep.name, rep]));
  for (const { rep: name, type, durationMs, at } of calls) {
    const rep = byName.get(name)!;
    tally.addDone(rep, type === 'call' ? 'calls' : 'meetingsHeld', at);
    if (type === 'call') tally.add(rep, 'callMinutes', Math.round(durationMs / 60_000));
  }
}

function countLists(tally: Tally, { contacts, leads, notes, mails }: Lists): void {
  for (const { rep, at } of contacts) tally.addDone(rep, 'contacts', at);
  for (const { rep, at } of leads) tally.addDone(rep, 'leadsConverted', at);
  for (const { rep, at } of notes) tally.addDone(rep, 'notes', at);
  for (const { rep, at } of mails) tally.addDone(rep, 'emails', at);
}

/** Counts of the user's own work what a colleague's install tells by the kind of an entry. */
async function countOwnWork(tally: Tally, app: App, window: Window, me: Rep, accounts: Accounts): Promise<void> {
  for (const { kind, companyId, about, t } of (await feedOf(app, window, 'journal')) as JournalEntry[]) {
    if (!accounts.isTold({ companyId, contactId: about })) continue;
    tally.noteSeen(me, t);
    // Only the journal remembers when these were set.
    if (kind === 'stop_signal' || kind === 'call_booked') tally.add(me, counterOfKind[kind]!);
  }
  const activityFields = [...whenDone, ...aboutFields, 'teamSyncOff', 'activityType', 'type', 'internal'] as const;
  await eachInSteps(await app.store.findLiteSoon('activity', activityFields), (row) => {
    const activity = row as unknown as Activity;
    const isOwn = !isAmongUs(activity) && !row.syncedFromInstall && accounts.isWork(row.companyId) && accounts.isTold(row);
    if (isDone(activity) && isOwn && within(window, activityTime(activity))) tally.add(me, 'activities');
  });
  await eachInSteps(await app.store.findLiteSoon('lead', ['createdAt', 'syncedFromInstall', 'companyId', 'teamSyncOff']), (row) => {
    if (!row.syncedFromInstall && accounts.isWork(row.companyId) && accounts.isTold(row) && within(window, ms(row.createdAt)))
      tally.add(me, 'leadsNew');
  });
}

function countEntries(tally: Tally, theirs: readonly TheirEntry[]): void {
  for (const { entry, rep } of theirs) {
    const row = tally.rowOf(rep);
    row.kinds[entry.kind] = (row.kinds[entry.kind] ?? 0) + 1;
    tally.noteSeen(rep, entry.t);
    const counter = counterOfKind[entry.kind];
    if (counter) tally.add(rep, counter);
  }
}

function countDeals(tally: Tally, deals: readonly TeamDeal[], window: Window): void {
  for (const { rep, outcome, closedAt, amount, createdAt, moves } of deals) {
    if (within(window, createdAt)) tally.add(rep, 'opsNew');
    for (const move of moves) if (within(window, move.at) && isAdvance(move)) tally.add(rep, 'opsAdvanced');
    if (outcome === 'open' || !within(window, closedAt)) continue;
    tally.add(rep, outcome);
    if (outcome === 'won') tally.add(rep, 'wonAmount', amount);
  }
}

const longestDealMs = 400 * 86_400_000;

export interface GatherOptions {
  /** The user's own work alone. */
  ownOnly?: boolean;
  /** Without what the user keeps to themselves. */
  forOthers?: boolean | undefined;
}

export async function gather(app: App, window: Window, { ownOnly = false, forOthers }: GatherOptions = {}): Promise<Gathered> {
  const people = await peopleOf(app, ownOnly);
  const accounts = await accountsOf(app, forOthers);
  const [me, { installId }] = [people.ofMe(), people.me];
  // A deal that is won today was made long before.
  const since = Math.min(window.since, window.until - longestDealMs);
  const feed = (await feedOf(app, { since, until: window.until }))
    .filter((entry) => entry.installId !== installId)
    .map((entry) => ({ ...entry, entityRef: { ...entry.entityRef, company: accounts.nowCalled(entry) } }));
  const theirs = feed.flatMap((entry): TheirEntry[] => {
    const rep = within(window, entry.t) && people.ofEntry(entry);
    return rep ? [{ entry, rep }] : [];
  });
  const entries = theirs.map(({ entry }) => entry);

  const deals = await teamDeals(app, feed, people, accounts);
  const lists = me ? await ownLists(app, window, me, accounts) : noLists();
  for (const { entry, rep } of theirs) addEntry(lists, entry, rep);
  const repOf = new Map(theirs.map(({ entry, rep }) => [entry.eid, rep]));
  const own = me ? await ownCalls(app, window, me, accounts) : [];
  const calls = team(own, entries, { ...window, meInstallId: installId, nameOf: ({ eid }) => repOf.get(eid)!.name });
  for (const call of calls) call.companyId ||= accounts.idOf(call.company);

  const tally = new Tally();
  const roster = ownOnly ? [] : app.store.getAll('team_member');
  for (const { id, name, email } of roster) tally.rowOf({ key: id, name: name || email, email, installId: '' });
  countCalls(tally, calls, [...theirs.map(({ rep }) => rep), ...(me ? [me] : [])]);
  countLists(tally, lists);
  if (me) await countOwnWork(tally, app, window, me, accounts);
  countEntries(tally, theirs);
  countDeals(tally, deals, window);
  return { people, reps: tally.busiestFirst(), calls, deals, ...lists, entries };
}
