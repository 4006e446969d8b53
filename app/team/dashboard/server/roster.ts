// Whom the manager answers for, and who it was that did something.
import '#core/shared/self.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { ownName, ownNames as everCalled } from '#core/shared/self.ts';
import { start, type FiscalStart } from '#book/deals/shared/fiscal-quarters.ts';
import { deals } from '#book/deals/server/door.ts';
import type { TeamEntry } from '#team/sync/shared/journal.ts';
import { teammates } from '#team/sync/server/door.ts';
import { hasNamesake, nameAmong } from '#team/sync/shared/people.ts';
import '../shared/config.ts';
import { weightsFrom, type Weights } from '../shared/forecast.ts';
import { _tsRosterMatch, repName, type TeamMember } from '../shared/reps.ts';

export function _tsRoster({ store }: App): TeamMember[] {
  return store.getAll('team_member').toSorted((a, b) => (a.name ?? '').localeCompare(b.name ?? ''));
}

export const quotaId = 'team-quota';
export const _tsWeights = ({ store }: App): Weights => weightsFrom(store.get('quota', quotaId)?.weights);

/** The user's own setting, else that of the first Sales Room that has one. */
export function _tsFiscalStart(app: App): FiscalStart {
  const whole = (value: unknown, most: number): number | undefined => {
    const given = Math.floor(Number(value));
    return given >= 1 && given <= most ? given : undefined;
  };
  const { fiscalStartMonth, fiscalStartDay } = app.loadConfig();
  const [month, day] = [whole(fiscalStartMonth, 12), whole(fiscalStartDay, 31)];
  if (month) return start({ month, day });
  const room = app.store.findLite('shared_room', ['fiscalStartMonth', 'fiscalStartDay']).find((each) => whole(each.fiscalStartMonth, 12));
  return start(room ? { month: room.fiscalStartMonth, day: room.fiscalStartDay } : { month: 1, day });
}

/** What the user goes by as the owner of a deal, in lower case; a CRM may spell them in a way of its own. */
export function ownNames(app: App): string[] {
  const config = app.loadConfig();
  const [roster, { userEmail = '' }] = [_tsRoster(app), config];
  const { name = '', email = '', aliases = [] } = _tsRosterMatch(roster, userEmail) ?? _tsRosterMatch(roster, ownName(config)) ?? {};
  // Lists in German and French have the last name first: "Petersen, Jana".
  const listed = everCalled(config).map((one) => one.replace(/^(.+) (\S+)$/, '$2, $1'));
  const names = [...everCalled(config), ...listed, userEmail, repName([], userEmail), name, email, ...aliases];
  return [...new Set(names.map((one) => one.trim().toLowerCase()).filter(Boolean))];
}

export function othersOnTeam(app: App): (called: string) => boolean {
  const [roster, own] = [_tsRoster(app), ownNames(app)];
  const others = roster.filter(({ name, email }) => ![name, email].some((one) => own.includes((one ?? '').trim().toLowerCase())));
  return (called) => _tsRosterMatch(others, called) !== undefined;
}

export interface Rep {
  /** Tells people apart, whatever install or address they wrote from. */
  key: string;
  name: string;
  email: string;
  installId: string;
}

interface OfRecord {
  owner: unknown;
  syncedFromInstall: unknown;
  createdBy: unknown;
}

/** Tells who did something; nothing for somebody who is not on the manager's team. */
export interface People {
  me: Rep;
  ofEntry(entry: Pick<TeamEntry, 'installId' | 'authorEmail'>): Rep | undefined;
  /** By the owner that a record names, else by the install it came from; else the user. */
  ofRecord(record: Partial<OfRecord>): Rep | undefined;
  ofMe(): Rep | undefined;
}

/** Whom the deals of each colleague's install name as their owners. */
async function ownersByInstall({ store }: App): Promise<Map<string, Set<string>>> {
  const owners = new Map<string, Set<string>>();
  await eachInSteps(await store.findLiteSoon('opportunity', ['owner', 'syncedFromInstall']), ({ owner, syncedFromInstall }) => {
    if (!owner || !syncedFromInstall) return;
    const known = owners.get(String(syncedFromInstall)) ?? new Set();
    owners.set(String(syncedFromInstall), known.add(String(owner).trim().toLowerCase()));
  });
  return owners;
}

/**
 * Whether the owner of a deal is the user of the install that it came from. Where all of an install's deals name one and the same
 * person, that is its user by another name; and so is who made them there.
 */
export async function ownersTest(app: App): Promise<(deal: Partial<OfRecord>) => boolean> {
  const owners = await ownersByInstall(app);
  return ({ owner, syncedFromInstall, createdBy }) => {
    const [install, named] = [String(syncedFromInstall ?? ''), String(owner ?? '').trim()];
    if (!install) return false;
    return !named || (owners.get(install)?.size ?? 0) < 2 || named.toLowerCase() === String(createdBy ?? '').toLowerCase();
  };
}

/** With `ownOnly` nobody but the user counts, whether or not they are on a roster. */
export async function peopleOf(app: App, ownOnly = false): Promise<People> {
  const roster = _tsRoster(app);
  const config = app.loadConfig();
  const { installId = '', userEmail = '' } = config;
  const members = await app.use(teammates).members();
  const listed = ({ id, name, email }: TeamMember, install = ''): Rep => ({ key: id, name: name || email, email, installId: install });
  const own = _tsRosterMatch(roster, userEmail) ?? _tsRosterMatch(roster, ownName(config));
  const ownInstalls = app.use(teammates).ownInstalls();
  const me: Rep = own ? listed(own, installId) : { key: installId || 'me', name: ownName(config) || 'You', email: userEmail, installId };

  const active = Object.values(members).filter(({ status }) => status !== 'inactive');

  /** Somebody may be on the roster by their name alone. */
  function onRoster(email: string, install: string): TeamMember | undefined {
    const user = members[install];
    const isUnclear = user && hasNamesake(active, user);
    const byName = roster.filter((member) => !member.email && !isUnclear);
    return _tsRosterMatch(roster, email) ?? _tsRosterMatch(byName, user?.name || repName([], email));
  }

  /** Without a roster everybody counts, once for all the computers they work at. */
  function person(email: string, install: string): Rep | undefined {
    if (ownInstalls.has(install)) return ofMe();
    const member = onRoster(email, install);
    if (member) return listed(member, install);
    if (roster.length) return undefined;
    return {
      key: email.toLowerCase() || install || 'unknown',
      name: (members[install] && nameAmong(active, members[install])) || repName(roster, email) || install || 'Unknown',
      email,
      installId: install,
    };
  }
  const ofMe = (): Rep | undefined => (own || ownOnly || !roster.length ? me : undefined);
  if (ownOnly) {
    const isOwn = await app.use(deals).ownDeals();
    return {
      me,
      ofMe,
      ofEntry: ({ installId: install }) => (ownInstalls.has(install) ? me : undefined),
      ofRecord: (deal) => (isOwn(deal) ? me : undefined),
    };
  }
  const names = ownNames(app);
  const isOfUser = await ownersTest(app);
  const isCalled = (named: string, { name = '', email = '' }: { name?: string; email?: string }): boolean =>
    [name, email, repName([], email)].some((one) => one.toLowerCase() === named.toLowerCase());
  return {
    me,
    ofMe,
    ofEntry: ({ installId: install, authorEmail }) => person(authorEmail, install),
    ofRecord(deal) {
      const [named, install] = [String(deal.owner ?? '').trim(), String(deal.syncedFromInstall ?? '')];
      const user = members[install];
      // Of two people of one name it is the one at whose computer the deal was made.
      if (named && user && isCalled(named, user) && hasNamesake(active, user)) return person(user.email ?? '', install);
      const member = _tsRosterMatch(roster, named);
      if (member) return listed(member);
      if (names.includes(named.toLowerCase())) return ofMe();
      const colleague = named && Object.entries(members).find(([, member]) => isCalled(named, member));
      if (colleague) return person(colleague[1].email ?? '', colleague[0]);
      if (isOfUser(deal)) return person(user?.email ?? '', install);
      if (!named) return ofMe();
      return roster.length ? undefined : { key: named.toLowerCase(), name: named, email: '', installId: '' };
    },
  };
}
