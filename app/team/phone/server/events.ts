// The people of an event, as a phone carries them and adds to them.
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { accountWith, worksAt } from '#book/companies/server/door.ts';
import { fieldFormats } from '#book/records/server/door.ts';
import { firstText, lacks } from '#book/records/shared/first-text.ts';
import { newId, tableName, type AnyRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { _evDateOf } from '#day/calendar/shared/event-clock.ts';
import type { MetPerson } from '../shared/near.ts';
import { _mkCompany, knownPerson, nameParts } from './resolve.ts';

type Rows = Record<string, unknown>[];
const prospectsOf: Route<{ recordId: string }, { prospects?: Rows }> = route('GET', '/api/events/prospects');
const attendingOf: Route<{ recordId: string }, { companies?: Rows }> = route('GET', '/api/events/attending');
const addProspects: Route<{ recordId: string; add: string[] }, { ok: true }> = route('POST', '/api/events/prospects');

const events = tableName('marketing_event');
export const rosterMs: number = 10 * 60_000;
const recentMs = 45 * 86_400_000;
const mostWarmed = 30;

export interface Roster {
  at: number;
  prospects: Record<'id' | 'name' | 'email' | 'company' | 'jobTitle' | 'status', string>[];
  targets: { id: string; name: string; contacts: number; contactIds: string[] }[];
}
/** By event. Building one takes longer than a phone waits, so a bundle takes only what stands here. */
export const rosters: Service<Map<string, Roster>> = service('the rosters of events');

export async function _devEventRosters(app: App, recordId: string, force = false): Promise<Roster> {
  const kept = app.use(rosters).get(recordId);
  if (kept && !force && Math.abs(app.now() - kept.at) < rosterMs) return kept;
  const read = async <Answer>(asked: Route<{ recordId: string }, Answer>): Promise<Partial<Answer>> =>
    (app.answers(asked) ? await app.api(asked, { recordId }).catch(() => ({})) : {}) as Partial<Answer>;
  const [{ prospects = [] }, { companies = [] }] = [await read(prospectsOf), await read(attendingOf)];
  const roster: Roster = {
    at: app.now(),
    prospects: prospects.map((row) => {
      const [id = '', name = '', email = '', company = '', jobTitle = ''] = ['id', 'name', 'email', 'company', 'jobTitle'].map((field) =>
        firstText(row, field),
      );
      return { id, name, email, company, jobTitle, status: firstText(row, 'status') || 'prospect' };
    }),
    targets: companies.map((row) => ({
      id: firstText(row, 'id'),
      name: firstText(row, 'name'),
      contacts: Number(row['contacts']) || 0,
      contactIds: [row['contactIds'] ?? []].flat().map(String),
    })),
  };
  app.use(rosters).set(recordId, roster);
  return roster;
}

/** One without a date that can be read counts as recent. */
export async function recentEvents({ store, now }: App): Promise<AnyRecord[]> {
  const isOld = (event: AnyRecord): boolean =>
    (_evDateOf(event)?.getTime() ?? Date.parse(firstText(event, 'startsAt'))) <= now() - recentMs;
  return (await store.find(events)).filter((event) => !isOld(event)).slice(0, mostWarmed);
}

export async function _devWarmEventRosters(app: App): Promise<void> {
  for (const { id } of await recentEvents(app)) await _devEventRosters(app, id, true);
}

/** The first event at which somebody was met stays theirs. */
async function _evStamp({ store }: App, contactId: string, eventId: string): Promise<void> {
  const contact: Partial<AnyRecord> | null = store.get(tableName('contact'), contactId);
  if (!contact) return;
  const sourceEventName = firstText(store.get(events, eventId) ?? {}, 'name', 'title');
  const stamp = {
    source: contact['source'] || 'event',
    ...(eventId && !contact['sourceEventId'] && { sourceEventId: eventId, sourceEventName }),
  };
  await store.patch(tableName('contact'), contactId, stamp, { onlyChanges: true });
}

const _mCo = (app: App, name: string, eventId: string): Promise<string> =>
  _mkCompany(app, name, { source: eventId ? 'event' : 'mobile', sourceEventId: eventId });

/** What a business card tells beyond what is on file. */
const news = <Fields extends object>(known: object, given: Fields): Partial<Fields> =>
  Object.fromEntries(Object.entries(given).filter(([field, value]) => value && lacks(known, field))) as Partial<Fields>;

export async function addMet(app: App, met: MetPerson): Promise<{ contactId: string; companyId: string; joined: boolean }> {
  const { eventId = '', name, email = '', jobTitle = '', company = '' } = met;
  const read = app.use(fieldFormats).readTyped('contact', { email, jobTitle });
  if (typeof read === 'string') throw new Refusal(read);
  const companyId = await _mCo(app, company, eventId);
  const known = app.store.get('contact', (await knownPerson(app, name, companyId, read.email)) ?? '');
  const contactId = known?.id ?? newId('Cont-', 8);
  const account = accountWith(app.store, companyId);
  const person = { id: contactId, ...nameParts(name), ...read, ...(account && worksAt(account)), createdByDevice: 'mobile' };
  if (known) await app.store.patch('contact', contactId, news(known, read), { onlyChanges: true });
  else await app.store.put('contact', person);
  await _evStamp(app, contactId, eventId);
  const joined = eventId !== '' && app.answers(addProspects) && (await app.api(addProspects, { recordId: eventId, add: [contactId] })).ok;
  app.use(rosters).delete(eventId);
  if (eventId) app.after(`the roster of ${eventId}`, 0, () => _devEventRosters(app, eventId));
  return { contactId, companyId, joined };
}
