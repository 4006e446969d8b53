import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { turns } from '#zones/hub/server/door.ts';
import { setTeamRole } from '../shared/evening/routes.ts';
import type { EventRecord } from '../shared/event.ts';
import {
  deleteEventPage,
  eventAttendees,
  eventCosts,
  eventRegistrants,
  eventRooms,
  expectedEvents,
  fromNameDefault,
  linkAttendee,
  pageHosts,
  type PublishEvent,
  publishEvent,
  pullRegistrations,
  resetViews,
  sendPageLink,
  tellGuests,
  tellOfEnd,
  unpublishEvent,
} from '../shared/routes.ts';
import { eventRecords, registrations } from './door.ts';
import { sumsFiledOn } from './evening/recap.ts';
import { expected, sendMissingLink, tellOfChange, tellOfEnd as tellOfEndNow } from './guest-news.ts';
import { invitedTo, registrantsOf } from './guests.ts';
import { _evFromName, _evPartnersFor, eventTeam, pageHostsOf } from './page-payload.ts';
import { _evTypeIsEventish } from './records.ts';
import { deletePage, pageKept, publish, restartViews, unpublish } from './publish.ts';

const ofEvent = { recordId: z.string() };
const picture = z.string().max(2_000_000).optional();
export const mailImage: z.ZodType<NonNullable<PublishEvent['mailImage']>> = z.object({ d: z.string(), w: z.number(), h: z.number() });

export const answerPages: Answered[] = [
  answer(eventRooms, {}, (_, { loadConfig }) => ({ ok: true, rooms: loadConfig().eventRooms ?? [] })),
  // Two pictures of more than a megabyte.
  answer(publishEvent, { ...ofEvent, headerImage: picture, background: picture, mailImage: mailImage.optional() }, (sent, app) =>
    publish(app, sent),
  ),
  answer(pullRegistrations, {}, (_, app) => app.use(registrations).pull()),
  answer(unpublishEvent, { id: z.string() }, ({ id }, app) => unpublish(app, id)),
  answer(deleteEventPage, { id: z.string(), keepRecord: z.boolean().optional() }, ({ id }, app) => deletePage(app, id)),
  // Of two presses, the second finds whom the first has left.
  answer(sendPageLink, ofEvent, ({ recordId }, app) => app.use(turns)(`link of ${recordId}`, () => sendMissingLink(app, recordId))),
  answer(tellGuests, ofEvent, ({ recordId }, app) => tellOfChange(app, recordId)),
  answer(expectedEvents, { type: z.string(), ids: z.array(z.string()) }, async ({ type, ids }, app) => ({
    ok: true,
    events: _evTypeIsEventish(app, type) ? await expected(app, ids) : [],
  })),
  answer(tellOfEnd, ofEvent, ({ recordId }, app) => tellOfEndNow(app, recordId)),
  answer(resetViews, ofEvent, ({ recordId }, app) => restartViews(app, recordId)),
  answer(eventRegistrants, ofEvent, async ({ recordId }, app) => {
    const found = await registrantsOf(app, recordId);
    const of = (state: string): Lead[] => found.get(state) ?? [];
    const event = app.use(eventRecords).byId(recordId)?.rec;
    const [invited, kept] = event ? [invitedTo(app, event, found), pageKept(app, event)] : [[], ''];
    const guests = { registrants: of('registered'), waitlist: of('waitlist'), unregistered: of('unregistered'), invited };
    return { ok: true, ...guests, ...(kept && { pageKept: kept }) };
  }),
  answer(eventCosts, ofEvent, async ({ recordId }, app) => ({ ok: true, sums: await sumsFiledOn(app, recordId) })),
  answer(fromNameDefault, {}, (_, { loadConfig }) => ({ ok: true, fromName: _evFromName(loadConfig()) })),
  answer(eventAttendees, ofEvent, async ({ recordId }, app) => {
    const { store } = app;
    // A showing day's people are read here too, and it need not be an event.
    const event: EventRecord = app.use(eventRecords).byId(recordId)?.rec ?? { id: recordId };
    const companies = store.getLinked(recordId).flatMap((id) => store.get('company', id) ?? []);
    return {
      ok: true,
      attendees: await eventTeam(app, event),
      partners: await _evPartnersFor(app, recordId, Infinity),
      companies: companies.map((company) => ({ id: company.id, name: displayName('company', company) })),
    };
  }),
  answer(
    linkAttendee,
    { ...ofEvent, id: z.string(), kind: z.string(), name: z.string(), email: z.string().optional() },
    async (sent, app) => {
      const event = app.use(eventRecords).byId(sent.recordId);
      if (!event) return refuse(404, 'This event is not on file any more.');
      const found = isTableName(sent.kind) && sent.id && app.store.get(tableName(sent.kind), sent.id);
      if (!found) return refuse(404, `${sent.name || 'That record'} is not on file any more.`);
      await app.store.link(sent.recordId, found.id);
      const isShown = sent.kind !== 'contact' || (await eventTeam(app, event.rec)).some(({ id }) => id === found.id);
      // A guest is one of the team only by a role; until the user picks another, they help.
      return isShown ? { ok: true } : app.api(setTeamRole, { recordId: sent.recordId, personId: found.id, role: 'support' });
    },
  ),
  answer(pageHosts, ofEvent, async ({ recordId }, app) => {
    const found = app.use(eventRecords).byId(recordId);
    return found ? { ok: true, ...(await pageHostsOf(app, found.rec)) } : refuse(404, 'This event is not on file any more.');
  }),
];
