import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { _acctPartners } from '#book/companies/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { components, zoneMaterial } from '#zones/hub/server/door.ts';
import type { TeamPerson } from '#zones/hub/shared/payload.ts';
import type { Person, Prefill, ZoneKey } from '../shared/routes.ts';

const members = z.array(z.looseObject({}).catch({})).catch([]);

function teamOf(...lists: unknown[]): TeamPerson[] {
  return lists
    .flatMap((list) => members.parse(list))
    .map((one) => ({ name: firstText(one, 'name', 'email'), role: firstText(one, 'role', 'title'), email: firstText(one, 'email') }))
    .filter(({ name }) => name);
}

export function personOf(contact: Contact): Person {
  const name = displayName('contact', contact);
  return { id: contact.id, name, jobTitle: firstText(contact, 'jobTitle'), email: firstText(contact, 'email') };
}

/** A partner without people on file stands for itself. */
async function partnersOf(app: App, companyId: string): Promise<Prefill['partnerRoster']> {
  const firms = (await app.use(_acctPartners).forAccount(companyId)).filter(({ id }) => id);
  const rosters = firms.map(async ({ id, name }) => {
    const people = (await app.store.find('contact', { partnerId: id })).map(personOf);
    return (people.length ? people : [{ id, name, jobTitle: '', email: '' }]).map((one) => ({ ...one, org: name }));
  });
  return (await Promise.all(rosters)).flat();
}

export async function prefill({ entityType = 'company', entityId, variant = '' }: ZoneKey, app: App): Promise<Prefill> {
  const { store } = app;
  const record = isTableName(entityType) && store.get(entityType, entityId);
  if (!record) throw new Refusal('The record that this zone is about is not on file any more.');
  const account = store.get('company', entityType === 'company' ? entityId : firstText(record, 'companyId'));
  const person = entityType === 'contact' ? store.get('contact', entityId) : undefined;
  const material = app.use(zoneMaterial);
  const [colleagues, partnerRoster, zones, held, calls, threads, autoSteps] = await Promise.all([
    account ? store.find('contact', { companyId: account.id }) : [],
    account ? partnersOf(app, account.id) : [],
    store.find('prospect_room', { entityId }),
    app.use(components)._roomEntityComponents(entityType, entityId),
    material._roomEntityCalls(entityType, entityId),
    material._roomEntityEmails(entityType, entityId),
    material._roomAutoEvents(entityType, entityId),
  ]);
  const config = app.loadConfig();
  return {
    ok: true,
    company: account ? { id: account.id, name: displayName('company', account) } : { id: '', name: displayName(entityType, record) },
    sharedBy: { name: ownName(config), company: firstText(config, 'companyName', 'orgName') },
    contacts: (person && !account ? [person] : colleagues).map(personOf),
    partnerRoster,
    roster: teamOf(account?.accountTeam),
    orgRoster: teamOf(Reflect.get(config, 'localOrgRoster'), store.get(tableName('org'), 'org_main')?.['accountTeam']),
    room: zones.find((zone) => !zone.teamZone && (zone.entityType || 'company') === entityType && (zone.variant ?? '') === variant),
    components: held.filter(({ scope }) => scope !== 'internal' || variant),
    calls,
    threads,
    autoSteps,
    productProfile: config.zoneProductProfile ?? '',
  };
}
