// The roster: everyone a person works with, whether they use the app or not.
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { newId } from '#core/shared/records.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { nameKey } from '#book/contacts/shared/name-key.ts';
import { teammates } from '#team/sync/server/door.ts';
import type { LocalPerson } from '../shared/config.ts';
import type { OrgPerson } from '../shared/organization.ts';
import { Roster } from '../shared/roster.ts';
import { askOwn, organizationOf } from './service.ts';
import { standing } from './standing.ts';

const fields = ['name', 'email', 'role', 'phone', 'city', 'state', 'dept'] as const;

function personOf(given: Partial<OrgPerson>): OrgPerson {
  return Object.fromEntries(fields.map((field) => [field, String(given[field] ?? '').trim()])) as unknown as OrgPerson;
}
const localPeople = ({ loadConfig }: App): LocalPerson[] => loadConfig().localOrgRoster ?? [];

/** The user's own lists win over what the organization tells of the same people. */
export async function rosterOf(app: App): Promise<Roster> {
  const { installId, userEmail = '' } = app.loadConfig();
  const isOwn = ({ email = '' }: { email?: string }): boolean => Boolean(email) && email.toLowerCase() === userEmail.toLowerCase();
  const org = await app.use(standing).known();
  const roster = new Roster();
  for (const member of app.store.get('org', 'org_main')?.accountTeam ?? [])
    roster.offer(member.id, member, { source: 'team', isSelf: isOwn(member) });
  for (const person of localPeople(app)) roster.offer(person.key, person, { source: 'local', isSelf: isOwn(person) });
  // Without a network, the colleagues of the last time are there.
  for (const [key, member] of Object.entries(org?.members ?? app.use(teammates).knownMembers())) {
    if (member.status === 'inactive') continue;
    const isSelf = key === installId || isOwn(member);
    roster.offer(key, member, { source: 'member', hasInstance: true, isSelf, reportsTo: member.reportsTo });
  }
  for (const [key, person] of Object.entries(org?.people ?? {})) roster.offer(key, person, { source: 'org' });
  return roster;
}

/** Keeps a teammate here, and shares them with the organization where there is one. */
async function keep(app: App, person: LocalPerson): Promise<void> {
  const { key, ...fields } = person;
  if (organizationOf(app.loadConfig())) {
    await askOwn(app, 'Share a teammate with your organization', 'sharePerson', { key, person: fields });
    app.use(standing).changed();
  }
  await app.saveConfig(({ localOrgRoster = [] }) => ({
    localOrgRoster: [...localOrgRoster.filter((one) => one.key !== key), person],
  }));
}

export async function addPerson(app: App, given: Partial<OrgPerson>): Promise<void> {
  const person = personOf({ ...given, email: typedAddress(given.email ?? '') });
  const [email, name, own] = [person.email.toLowerCase(), nameKey(person.name), localPeople(app)];
  if (!person.name && !email) throw new Refusal('Enter a name or an email address.');
  if (email && !isFullAddress(email)) throw new Refusal(`${person.email} is no email address.`);
  const { people } = await rosterOf(app);
  const isCalled = (one: OrgPerson): boolean => Boolean(name) && nameKey(one.name) === name;
  const known = people.find((one) => (email ? one.email.toLowerCase() === email : !one.hasInstance && isCalled(one)));
  // Somebody who is on the list already gains what was not known of them.
  if (known && known.source !== 'local') return;
  const before = own.find((one) => (known ? one.key === known.key : !one.email && isCalled(one)));
  const added = onlyFilled(person);
  await keep(app, { ...person, ...before, ...added, key: before?.key ?? newId('mate_', 6) });
}

export async function removePerson(app: App, key: string): Promise<void> {
  if (organizationOf(app.loadConfig())) {
    await askOwn(app, 'Take a teammate off your organization', 'removePerson', { key });
    app.use(standing).changed();
  }
  await app.saveConfig(({ localOrgRoster = [] }) => ({ localOrgRoster: localOrgRoster.filter((one) => one.key !== key) }));
}

export async function setDepartment(app: App, key: string, typed: string): Promise<void> {
  const dept = typed.trim();
  const person = localPeople(app).find((one) => one.key === key);
  if (person) await keep(app, { ...person, dept });
  // Whoever was noted here before they joined has a place of their own in the organization.
  const joined = (await rosterOf(app)).people.find((one) => one.key === key && one.hasInstance);
  if (joined || !person) {
    const shared = !joined && (await app.use(standing).known())?.people[key];
    if (shared) await askOwn(app, 'Share a teammate’s department', 'sharePerson', { key, person: { ...shared, dept } });
    else await askOwn(app, 'Set a colleague’s department', 'setDept', { memberInstallId: joined?.installId ?? key, dept });
    app.use(standing).changed();
  }
}
