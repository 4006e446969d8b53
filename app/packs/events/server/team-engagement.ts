/** Whoever runs an event opens its mail too: that is no sign of interest. */
import type { App } from '#core/server/app.ts';
import { provide, service, type Provided, type Service } from '#core/server/feature.ts';
import { tableName } from '#core/shared/records.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { NotProspect, Subject } from '#outreach/automations/server/door.ts';
import type { EmailTrack } from '#outreach/tracking/shared/track.ts';
import { _evPartnersFor, eventTeam } from './page-payload.ts';
import { _evRecById } from './records.ts';

interface Team {
  ids: ReadonlySet<string>;
  emails: ReadonlySet<string>;
  /** `host` or `support`, by id. */
  roles: { readonly [personId: string]: string };
  name: string;
}
const keptMs = 30_000;
/** A sync asks for many mails of one event. */
const kept: Service<Map<string, { at: number; team: Promise<Team | null> }>> = service('the teams of events');
export const provideTeams: Provided = provide(kept, () => new Map());

async function readTeam(app: App, eventId: string): Promise<Team | null> {
  const found = _evRecById(app, eventId);
  if (!found) return null;
  // A firm that supports the event opens its mail as its people do.
  const firms = (await _evPartnersFor(app, eventId, Infinity)).map(({ id, type }) => ({ id, type, role: '' }));
  const team = [...firms, ...(await eventTeam(app, found.rec))];
  const records = team.map(({ id, type }) => app.store.get(tableName(type), id) ?? {});
  const addresses = records.flatMap((record) =>
    ['email', 'contactEmail', 'primaryEmail'].map((field) => comparable(firstText(record, field))),
  );
  return {
    ids: new Set(team.map(({ id }) => id)),
    emails: new Set(addresses.filter(Boolean)),
    roles: Object.fromEntries(team.map(({ id, role }) => [id, role.toLowerCase() === 'support' ? 'support' : 'host'])),
    name: firstText(found.rec, 'name', 'title', 'id'),
  };
}

function teamOf(app: App, eventId: string): Promise<Team | null> {
  const [teams, now] = [app.use(kept), app.now()];
  const known = teams.get(eventId);
  if (known && Math.abs(now - known.at) < keptMs) return known.team;
  const team = readTeam(app, eventId);
  teams.set(eventId, { at: now, team });
  return team;
}

/** The event that a tracked mail went out for; empty for any other. */
export async function eventOfTrack({ store }: App, trackId: string): Promise<string> {
  const [send] = trackId ? await store.find('email_send', { trackId }) : [];
  return firstText(send ?? {}, 'eventId') || store.get('sequence', send?.sequenceId ?? '')?.eventId || '';
}

export interface TeamVerdict extends NotProspect {
  eventId: string;
  eventName: string;
  role: string;
  personId: string;
}

export async function teamMail(
  row: Pick<EmailTrack, 'id' | 'toKey' | 'to' | 'contactId'>,
  person: Subject | null,
  app: App,
): Promise<TeamVerdict | null> {
  const eventId = await eventOfTrack(app, row.id);
  const team = eventId ? await teamOf(app, eventId) : null;
  if (!team) return null;
  const personId = person?.rec.id || row.contactId || '';
  const address = comparable(row.toKey || row.to?.[0] || firstText(person?.rec ?? {}, 'email'));
  const isMember = team.ids.has(personId);
  if (!isMember && !team.emails.has(address)) return null;
  const role = (isMember && team.roles[personId]) || 'host';
  const label = `${role === 'support' ? 'support' : 'a host'} on “${team.name}”`;
  return { why: 'event-team', label, eventId, eventName: team.name, role, personId: isMember ? personId : '' };
}
