import { isClosed, isWon } from '#book/deals/shared/stages.ts';
import { moveKeys, type Move, type MoveKey, type Moves } from './territory.ts';

export const CLOSE_DAYS = 30;
export const TRIP_DAYS = 14;
export const IDS_MAX = 400;

type Text = string | number | null | undefined;
interface Account {
  id: string;
  city?: Text;
  state?: Text;
  icpGrade?: Text;
  icpScore?: Text;
}
interface Activity {
  companyId?: Text;
  activityType?: Text;
  type?: Text;
  status?: Text;
  completed?: unknown;
  at?: Text;
}
export interface MovesGiven {
  accounts: readonly Account[];
  contacts: readonly { companyId?: Text; email?: Text }[];
  deals: readonly { companyId?: Text; stage?: Text; closeDate?: Text }[];
  activities: readonly Activity[];
}
type Each = <Item>(items: Iterable<Item>, work: (item: Item) => void) => unknown;

const dayMs = 86_400_000;
const text = (value: Text, most = 200): string => String(value ?? '').slice(0, most);
const isOpen = ({ status, completed }: Activity): boolean => !completed && !/done|complete|cancel/i.test(text(status));
const meets = /^(?!.*internal).*(?:meeting|demo|appointment|onsite|visit)/i;
const isMeeting = ({ activityType, type }: Activity): boolean => meets.test(text(activityType || type));
const cityKey = ({ city, state }: Account): string =>
  city ? `${text(city).trim().toLowerCase()}|${text(state).trim().toUpperCase()}` : '';

/** What to do this week, as the accounts that each is about: from these records alone, at the time given. */
export async function nextMoves(
  { accounts, contacts, deals, activities }: MovesGiven,
  now: number,
  each: Each = (items, work) => {
    for (const item of items) work(item);
  },
): Promise<Moves> {
  const known = new Map<string, Account>();
  await each(accounts, (account) => void known.set(account.id, account));

  const [met, soon, visited] = [new Set<string>(), new Set<string>(), new Set<string>()];
  await each(activities, (activity) => {
    const account = known.get(text(activity.companyId));
    const when = Date.parse(text(activity.at));
    if (!account || !isOpen(activity) || !isMeeting(activity) || !(when >= now - dayMs)) return;
    met.add(account.id);
    if (when > now + TRIP_DAYS * dayMs) return;
    soon.add(account.id);
    visited.add(cityKey(account));
  });

  const [closing, hasOpen, hasWon] = [new Set<string>(), new Set<string>(), new Set<string>()];
  await each(deals, ({ companyId, stage, closeDate }) => {
    const account = text(companyId);
    if (!known.has(account)) return;
    if (isWon({ stage: text(stage) })) hasWon.add(account);
    if (isClosed({ stage })) return;
    hasOpen.add(account);
    if (Date.parse(text(closeDate)) <= now + CLOSE_DAYS * dayMs && !met.has(account)) closing.add(account);
  });
  // A trip pays where somebody is whom nobody meets yet.
  const unmet = new Set<string>();
  await each(accounts, (account) => void (met.has(account.id) || unmet.add(cityKey(account))));
  const reachable = new Set<string>();
  await each(contacts, ({ companyId, email }) => void (email && reachable.add(text(companyId))));

  const isMeant: Record<MoveKey, (account: Account) => boolean> = {
    closing: ({ id }) => closing.has(id),
    trips: (account) =>
      visited.has(cityKey(account)) &&
      unmet.has(cityKey(account)) &&
      cityKey(account) !== '' &&
      (soon.has(account.id) || !met.has(account.id)),
    fit: ({ id, icpGrade }) => /^[AB]/i.test(text(icpGrade).trim()) && !reachable.has(id),
    won: ({ id }) => hasWon.has(id) && !hasOpen.has(id),
    unscored: ({ icpGrade, icpScore }) => !text(icpGrade) && !text(icpScore),
  };
  const moves: Moves = {};
  await each(accounts, (account) => {
    for (const key of moveKeys) {
      if (!isMeant[key](account)) continue;
      const move = ((moves[key] ??= {})[text(account.state)] ??= { n: 0, ids: [] });
      move.n += 1;
      if (move.ids.length < IDS_MAX) move.ids.push(account.id);
    }
  });
  return moves;
}

/** What a move is in some states together. */
export function moveIn(byState: { [state: string]: Move } = {}, states: readonly string[]): Move & { states: string[] } {
  const found = states.flatMap((state) => (byState[state] ? { state, ...byState[state] } : []));
  return {
    n: found.reduce((sum, { n }) => sum + n, 0),
    ids: found.flatMap(({ ids }) => ids).slice(0, IDS_MAX),
    states: found.map(({ state }) => state),
  };
}
