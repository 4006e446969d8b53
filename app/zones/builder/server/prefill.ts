import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { _acctPartners, companies } from '#book/companies/server/door.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { isInactive } from '#book/contacts/shared/contact-status.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { activitiesWith } from '#book/notes/server/door.ts';
import { isAmongUs, type Activity } from '#book/notes/shared/activity.ts';
import { isKeptToTeam } from '#book/notes/shared/note.ts';
import { noteBehind } from '#book/notes/shared/promise.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { logoOf } from '#mail/mailbox/shared/signature.ts';
import { roster } from '#team/organization/server/door.ts';
import { teammates } from '#team/sync/server/door.ts';
import { accountIdOf, components, zoneMaterial } from '#zones/hub/server/door.ts';
import type { TeamPerson } from '#zones/hub/shared/payload.ts';
import { withReadersTicks } from '#zones/hub/shared/readers-ticks.ts';
import { zonesLike } from '#zones/hub/shared/zone.ts';
import type { Person, Prefill, ZoneKey } from '../shared/routes.ts';
import type {} from './door.ts';

const members = z.array(z.looseObject({}).catch({})).catch([]);

/** What stands on an account's team where nobody said what the colleague does. Readers outside learn nothing from it. */
const noJob = /^(?:team|internal)$/i;

/** Those of the user's side whom a customer may turn to; nobody who left. */
function teamOf({ loadConfig, use }: App, list: unknown): TeamPerson[] {
  const { userEmail = '', userTitle = '' } = loadConfig();
  return members
    .parse(list)
    .filter((one) => !use(teammates).hasLeft(firstText(one, 'email')))
    .map((one) => {
      const [email, job] = [firstText(one, 'email'), firstText(one, 'role', 'title').replace(noJob, '')];
      const isUser = email !== '' && email.toLowerCase() === userEmail.toLowerCase();
      return { name: firstText(one, 'name', 'email'), role: job || (isUser ? userTitle : ''), email };
    })
    .filter(({ name }) => name);
}

export function personOf(contact: Contact): Person {
  const name = displayName('contact', contact);
  const left = isInactive(contact) && ({ left: true } as const);
  return { id: contact.id, name, jobTitle: firstText(contact, 'jobTitle'), email: firstText(contact, 'email'), ...left };
}

/** A partner without people on file stands for itself. */
async function partnersOf(app: App, companyId: string): Promise<Prefill['partnerRoster']> {
  const firms = (await app.use(_acctPartners).forAccount(companyId)).filter(({ id }) => id);
  const rosters = firms.map(async ({ id, name }) => {
    const people = (await app.store.find('contact', { partnerId: id })).map(personOf);
    return (people.length ? people : [{ id, name, jobTitle: '', email: '' }]).map((one) => ({ ...one, org: name, orgId: id }));
  });
  return (await Promise.all(rosters)).flat();
}

const mostTasks = 20;
/** What the app has its user do: follow up on a sign of interest, or answer a colleague. It is no step that was agreed on with the customer. */
const ownChore = /^(?:work_zone|automation|brief|bounce|sequence|qvl:event)/;

/** The tasks with the account or the person, without those kept to the team; a meeting has its hour, and is none. */
async function openTasksOf({ store }: App, entityType: string, entityId: string): Promise<Prefill['openTasks']> {
  const own = await (entityType === 'contact' ? activitiesWith(store, [entityId]) : store.find('activity', { companyId: entityId }));
  const isOurs = (task: Activity): boolean =>
    isAmongUs(task) || ownChore.test(task.source ?? '') || isKeptToTeam(store.get('note', noteBehind(task) ?? '') ?? {});
  return own
    .filter((task) => !isOurs(task))
    .filter(({ dueDate, meetingStart, status = 'open', subject }) => dueDate && subject && !meetingStart && status === 'open')
    .map(({ subject = '', dueDate = '' }) => ({ label: subject, due: localDayOf(dueDate) }))
    .toSorted((a, b) => a.due.localeCompare(b.due))
    .slice(0, mostTasks);
}

/** The account that a record is, belongs to or, as a project may, names. */
async function accountOf(app: App, entityType: string, record: AnyRecord): Promise<Company | null> {
  const id = entityType === 'company' ? record.id : accountIdOf(record);
  const name = id || entityType === 'contact' ? '' : firstText(record, 'client', 'company');
  return app.store.get('company', id || (name && (await app.use(companies).index()).named(name)) || '');
}

export async function prefill({ entityType = 'company', entityId, variant = '', roomId }: ZoneKey, app: App): Promise<Prefill> {
  const { store } = app;
  const record = isTableName(entityType) && store.get(entityType, entityId);
  if (!record) throw new Refusal('The record that this zone is about is not on file any more.');
  const account = await accountOf(app, entityType, { ...record });
  const person = entityType === 'contact' ? store.get('contact', entityId) : undefined;
  const material = app.use(zoneMaterial);
  const [organization, colleagues, partnerRoster, zones, held, calls, threads, autoSteps, openTasks] = await Promise.all([
    app.use(roster)(),
    account ? store.find('contact', { companyId: account.id }) : [],
    account ? partnersOf(app, account.id) : [],
    store.find('prospect_room', { entityId }),
    app.use(components)._roomEntityComponents(entityType, entityId),
    material._roomEntityCalls(entityType, entityId),
    material._roomEntityEmails(entityType, entityId),
    material._roomAutoEvents(entityType, entityId),
    openTasksOf(app, entityType, entityId),
  ]);
  const linked = entityType === 'company' || entityType === 'contact' ? [] : store.findLeanIds('contact', store.getLinked(entityId));
  const people = [...new Map([...linked, ...colleagues].map((one) => [one.id, one])).values()].filter((one) => !isUnderReview(one));
  const config = app.loadConfig();
  const own = zonesLike(zones, { entityType, variant });
  const room = own.find(({ id }) => id === roomId) ?? own[0];
  const renewed = room && (await Promise.all(app.gather('zoneNews').map((renew) => renew(room, app)))).find(Boolean);
  const rawBlocks = renewed?.blocks ?? room?.rawBlocks;
  const starts = room ? [] : app.gather('zoneStart').map((start) => start({ entityType, entityId, variant }, app));
  return {
    ok: true,
    company: account ? { id: account.id, name: displayName('company', account) } : { id: '', name: displayName(entityType, record) },
    about: app.gather('zoneName').flatMap((name) => name({ entityType, entityId, variant }, app) || [])[0],
    sharedBy: { name: ownName(config), company: firstText(config, 'companyName', 'orgName'), logo: logoOf(config) },
    contacts: (person && !account ? [person] : people).map(personOf),
    partnerRoster,
    roster: teamOf(app, account?.accountTeam),
    orgRoster: teamOf(app, organization),
    room: room && rawBlocks ? { ...room, rawBlocks: withReadersTicks(rawBlocks, room) } : room,
    news: renewed?.news,
    start: (await Promise.all(starts)).flat(),
    components: held.filter(({ scope }) => scope !== 'internal' || variant),
    calls,
    threads,
    autoSteps,
    openTasks,
    productProfile: config.zoneProductProfile ?? '',
  };
}
