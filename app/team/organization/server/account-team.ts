// The people of one's own side who work a record; they stand on the record itself.
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import type { Incoming } from '#core/server/store.ts';
import { inOrder, isFullAddress } from '#core/shared/header-addresses.ts';
import { isTableName, newId } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { accountWith, meantType, peopleAt } from '#book/companies/server/door.ts';
import { managersIn } from '#book/companies/shared/own-team.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nameKey } from '#book/contacts/shared/name-key.ts';
import { beforeCredentials } from '#book/contacts/shared/name-marks.ts';
import { teammates } from '#team/sync/server/door.ts';
import {
  addTeamMember,
  changeAccountTeam,
  membersFromLog,
  teamNames,
  teamOf,
  type Member,
  type TeamChange,
} from '../shared/account-team.ts';
import type { LocalPerson } from '../shared/config.ts';
import { memberKey } from '../shared/roster.ts';
import type { TeamMember } from '../shared/routes.ts';

const accounts = ['company', 'partner'] as const;

function changed(team: TeamMember[], change: TeamChange): TeamMember[] {
  if (change.op === 'add') {
    const member: Member = onlyFilled({ ...change.member, email: typedAddress(change.member.email ?? '') });
    const [email, name] = [member.email?.toLowerCase() ?? '', nameKey(member.name ?? '')];
    if (!email && !name) throw new Refusal('Add a name or an email address.');
    if (email && !isFullAddress(email)) throw new Refusal(`${member.email} is no email address.`);
    // Two people may share a name, but not an address. Whoever an import or a log brought has none yet.
    const known =
      memberKey(Object.fromEntries(team.map((one) => [one.id, one])), email ? { email } : { name }) ||
      team.find((one) => name && !one.email && nameKey(one.name ?? '') === name)?.id;
    if (!known) return [...team, { ...member, id: newId('mate_') }];
    return team.map((one) => (one.id === known ? { ...one, ...member, ...onlyFilled(one) } : one));
  }
  if (change.op === 'clear-owner') return team.map(({ isOwner: _owner, ...one }) => one);
  const { memberId } = change;
  const wanted = team.find(({ id }) => [memberId, memberId.toLowerCase(), nameKey(memberId)].includes(id))?.id;
  if (!wanted) throw new Refusal('That person is not on the team any more.');
  if (change.op === 'remove') return team.filter(({ id }) => id !== wanted);
  return team.map(({ isOwner: _owner, ...one }) => (one.id === wanted ? { ...one, isOwner: true } : one));
}

function ownerIn(team: readonly TeamMember[]): string {
  const owner = team.find(({ isOwner }) => isOwner);
  return owner?.name || owner?.email || '';
}

type Rewrite = (team: TeamMember[]) => TeamMember[];

/** Reads, changes and writes in one turn: two windows that add somebody lose nobody. */
export async function changeTeam({ store }: App, given: string, id: string, change: TeamChange | Rewrite): Promise<TeamMember[]> {
  const type = meantType(store, given, id);
  if (!isTableName(type)) throw new Refusal('There is no such type of record.');
  const record = store.get(type, id);
  const isOwnOrg = type === 'org' && id === 'org_main';
  if (!record && !isOwnOrg) throw new Refusal('That record is not on file any more.');
  const before = teamOf(record?.['accountTeam']);
  const accountTeam = typeof change === 'function' ? change(before) : changed(before, change);
  const [was, owner] = [before, accountTeam].map(ownerIn);
  // Lists, filters and exports know an account's owner by this field alone.
  const owned = type === 'company' && (owner !== was || ('op' in change && change.op === 'clear-owner')) ? { accountOwner: owner } : {};
  await (record ? store.patch(type, id, { accountTeam, ...owned }) : store.put(type, { id, accountTeam }));
  return accountTeam;
}

/** The name of the one person on the user's side who is called so, in any case and also as "Last, First", or has this address. */
function nameOnFile(app: App, called: string): string | undefined {
  const keys = [called, inOrder(beforeCredentials(called))].map(nameKey);
  const config = app.loadConfig();
  const people: { name?: string; email?: string; status?: string }[] = [
    { name: ownName(config), email: config.userEmail },
    ...Object.values(app.use(teammates).knownMembers()),
    ...(config.localOrgRoster ?? []),
    ...teamOf(app.store.get('org', 'org_main')?.accountTeam),
  ];
  const isThem = ({ name = '', email, status }: (typeof people)[number]): boolean =>
    status !== 'inactive' && name !== '' && (keys.includes(nameKey(name)) || plain(email) === plain(called));
  const [name, another] = new Set(people.filter(isThem).map((one) => one.name));
  return another ? undefined : name;
}

/** Where a record names the one colleague whose it is. */
const ownerFields: { readonly [table: string]: string } = {
  company: 'accountOwner',
  opportunity: 'owner',
  lead: 'owner',
  activity: 'assignee',
};

/** An owner who was typed in small letters, or by their address, has the name by which lists, boards and reports know them. */
function nameOwner(app: App, { table, record, previous }: Incoming): void {
  const field = ownerFields[table];
  const typed = field && record[field];
  if (typeof typed !== 'string' || !typed || typed === previous?.[field!]) return;
  const name = nameOnFile(app, typed);
  if (!name || name === typed) return;
  for (const named of [field!, 'nam']) if (record[named] === typed) record[named] = name;
  if (Array.isArray(record['accountTeam']))
    record['accountTeam'] = (record['accountTeam'] as TeamMember[]).map((one) => (one?.name === typed ? { ...one, name } : one));
}

const isOneWord = (one: TeamMember | undefined): boolean => Boolean(one?.name && !one.email && !/\s/.test(one.name));

/** In a list of names, "Müller, Hans" looks like two people; where one's own side has a Hans Müller, it is him. */
function joinHalves(app: App, team: TeamMember[]): TeamMember[] {
  return team.reduce<TeamMember[]>((joined, one) => {
    const last = joined.at(-1);
    const name = isOneWord(last) && isOneWord(one) ? nameOnFile(app, `${last!.name}, ${one.name}`) : undefined;
    return name ? [...joined.slice(0, -1), { ...last!, name }] : [...joined, one];
  }, []);
}

/** Whoever takes over accounts by name alone, as in a bulk edit, is on their teams with their address: their pages and mail go by it. */
export function nameAddresses(app: App, incoming: Incoming): void {
  const { table, record, previous, actor } = incoming;
  if (actor === 'sync') return;
  nameOwner(app, incoming);
  if (table !== 'company') return;
  if (Array.isArray(record['accountTeam']) && !isDeepStrictEqual(record['accountTeam'], previous?.['accountTeam']))
    record['accountTeam'] = joinHalves(app, record['accountTeam'] as TeamMember[]);
  const ownerOf = (team: unknown): Partial<TeamMember> | null | undefined =>
    Array.isArray(team) ? (team as (Partial<TeamMember> | null)[]).find((one) => one?.isOwner) : undefined;
  const owner = ownerOf(record['accountTeam']);
  // An edit of something else is none of the team, and must not win over a colleague's.
  if (!owner?.name || owner.name === ownerOf(previous?.['accountTeam'])?.name) return;
  // Who left the organization works on the account no more, once somebody takes it over.
  const team = (record['accountTeam'] as TeamMember[]).filter((one) => one === owner || !app.use(teammates).hasLeft(one?.email ?? ''));
  record['accountTeam'] = team;
  if (owner.email) return;
  const called = Object.values(app.use(teammates).knownMembers()).filter(
    ({ name, status }) => status !== 'inactive' && nameKey(name) === nameKey(owner.name!),
  );
  const [email, another] = new Set(called.map((member) => member.email));
  if (email && !another) record['accountTeam'] = team.map((one) => (one === owner ? { ...one, email } : one));
}

const plain = (address = ''): string => address.trim().toLowerCase();

/** Whoever stands there under both addresses stays once. */
function readdressed(team: TeamMember[], from: string, to: string): TeamMember[] {
  const [moved, known] = [from, to].map((address) => team.find(({ email }) => plain(email) === address));
  if (!moved) return team;
  if (!known) return team.map((one) => (one === moved ? { ...one, email: to } : one));
  return team.flatMap((one) => (one === moved ? [] : one === known && moved.isOwner ? { ...one, isOwner: true } : one));
}

/** A colleague has another address: the teams of the accounts that they work on know them by it, and so does the user's own list. */
export async function readdressMember(app: App, { from, to }: { from: string; to: string }, onlyOwn = false): Promise<void> {
  for (const type of [...accounts, 'org'] as const) {
    for (const { id, accountTeam, syncedFromInstall } of await app.store.findLiteSoon(type, ['accountTeam', 'syncedFromInstall'])) {
      if (
        !String(accountTeam ?? '')
          .toLowerCase()
          .includes(from) ||
        (onlyOwn && syncedFromInstall)
      )
        continue;
      await pause();
      await changeTeam(app, type, id, (team) => readdressed(team, from, to));
    }
  }
  const isThem = ({ email }: LocalPerson): boolean => plain(email) === from;
  if (app.loadConfig().localOrgRoster?.some(isThem))
    await app.saveConfig(({ localOrgRoster = [] }) => ({
      localOrgRoster: localOrgRoster.map((one) => (isThem(one) ? { ...one, email: to } : one)),
    }));
}

/** The user has another name: the accounts that they work on, or own, name them by it. */
export async function renameSelf(app: App): Promise<void> {
  const config = app.loadConfig();
  const [name, own, former] = [ownName(config), plain(config.userEmail), config.formerNames ?? []];
  const isStale = (one: TeamMember): boolean => plain(one.email) === own && former.includes(one.name ?? '');
  if (!own || !former.length) return;
  for (const type of accounts)
    for (const { id, accountTeam } of await app.store.findLiteSoon(type, ['accountTeam'])) {
      const due = pause();
      if (due) await due;
      if (
        !former.some((one) => String(accountTeam ?? '').includes(one)) ||
        !teamOf(accountWith(app.store, id)?.record['accountTeam']).some(isStale)
      )
        continue;
      await changeTeam(app, type, id, (team) => team.map((one) => (isStale(one) ? { ...one, name } : one)));
    }
}

/** A list that came in before the user gave their name may call them as its writer did: "Petersen, Jana". */
export async function nameOwnAccounts(app: App): Promise<void> {
  const name = ownName(app.loadConfig());
  const isThem = (owner: string): boolean => owner !== name && [owner, inOrder(owner)].some((one) => nameKey(one) === nameKey(name));
  for (const { id, accountOwner, syncedFromInstall } of await app.store.findLiteSoon('company', ['accountOwner', 'syncedFromInstall'])) {
    const due = pause();
    if (due) await due;
    if (name && accountOwner && !syncedFromInstall && isThem(String(accountOwner)))
      await app.store.patch('company', id, { accountOwner: name }, { actor: 'system' });
  }
}

const text = z.string().max(1000).optional();
const member = z.object({ name: text, email: text, role: text, phone: text, city: text, state: text, source: text, orgKey: text });
const of = { entityType: z.string(), entityId: z.string().min(1) };

export const accountTeamRoutes: Answered[] = [
  answer(
    changeAccountTeam,
    z.discriminatedUnion('op', [
      z.object({ ...of, op: z.literal('add'), member }),
      z.object({ ...of, op: z.enum(['remove', 'owner']), memberId: z.string().min(1) }),
      z.object({ ...of, op: z.literal('clear-owner') }),
    ]),
    async ({ entityType, entityId, ...change }, app) => ({
      ok: true,
      accountTeam: await changeTeam(app, entityType, entityId, change as TeamChange),
    }),
  ),
  answer(
    addTeamMember,
    { companyId: z.string().min(1), name: z.string().trim().min(1), role: z.string(), email: text, orgKey: text },
    async ({ companyId, ...member }, app) => ({
      ok: true,
      accountTeam: await changeTeam(app, 'company', companyId, { op: 'add', member }),
    }),
  ),
  answer(membersFromLog, { companyId: z.string().min(1) }, async ({ companyId }, app) => {
    const account = accountWith(app.store, companyId);
    const before = teamOf(account?.record['accountTeam']).length;
    const people = account ? [account.record, ...(await peopleAt(app.store, account))] : [];
    const names = new Set(people.flatMap((one) => managersIn(firstText(one, 'nam'))).map((name) => nameOnFile(app, name) ?? name));
    let after = before;
    for (const name of names)
      after = (await changeTeam(app, 'company', companyId, { op: 'add', member: { name, role: 'Account Manager' } })).length;
    return { ok: true, members: after - before };
  }),
  answer(teamNames, {}, async (_, { store }) => {
    const names = new Set<string>();
    for (const type of accounts)
      await eachInSteps(await store.findLiteSoon(type, ['accountTeam']), ({ accountTeam }) => {
        const kept = String(accountTeam ?? '');
        if (!kept || kept === '[]') return;
        for (const { name } of teamOf(kept.startsWith('[') ? JSON.parse(kept) : kept)) if (name) names.add(name);
      });
    return { ok: true, members: [...names].toSorted((a, b) => a.localeCompare(b)) };
  }),
];
