/** The event that comes after one that has taken place, such as next month's breakfast. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { type AnyRecord, newId, tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _evWindowMs } from '#day/calendar/shared/event-clock.ts';
import { eventTypes } from '#packs/registry/server/door.ts';
import type { EventRecord } from '../shared/event.ts';
import { heldEvent, nextEvent } from '../shared/next-event.ts';
import { roomOf } from '../shared/room.ts';
import type { FoundEvent } from './door.ts';
import { registrantsOf } from './guests.ts';
import { _evWhenWords } from './mail-body.ts';
import { _evPartnersFor } from './page-payload.ts';
import { listsOf } from './prospects/roster.ts';
import { _evRecById, keepTimesInStep } from './records.ts';

/** What a host would type again: never a day, a page's address, or what was counted and sent. */
const carried = `
  name description event_type time startTime endTime durationHours timeZone timezone time_zone
  location venue locationUrl address capacity eventFormat joinUrl walkIn teamRoles eventProspects
  brandKitId themeAccent pageBlocks pageForm inviteLook inviteTagline fromName replyTo replyAlso`
  .trim()
  .split(/\s+/);

function isHeldAgain(app: App, { rec, type }: FoundEvent, changes: object): boolean {
  const changed = { ...rec, ...changes };
  const definition = app.use(eventTypes)._evCapDef(type);
  if (definition) keepTimesInStep(changed, rec, definition);
  const { endsAt } = _evWindowMs(rec);
  return endsAt > 0 && endsAt < app.now() && _evWindowMs(changed).endsAt > app.now();
}

async function makeNext(app: App, { rec, type }: FoundEvent): Promise<string> {
  const { store } = app;
  const own = Object.fromEntries(carried.flatMap((field) => (rec[field] === undefined ? [] : [[field, rec[field]]])));
  const { headerImage, background, mailImage } = roomOf(app.loadConfig().eventRooms ?? [], rec) ?? {};
  const _pictures = { headerImage, background, mailImage };
  const partnerOrder = (await _evPartnersFor(app, rec.id, Infinity)).map((one) => one.id);
  const { id } = await store.put(type, {
    ...own,
    partnerOrder,
    id: newId('Event-'),
    ...((headerImage || background) && { _pictures }),
  } as AnyRecord);
  const { teamRoles = {} }: EventRecord = rec;
  const isPartner = (linked: string): boolean => store.get(tableName('partner'), linked) !== null;
  const stay = store.getLinked(rec.id).filter((linked) => linked in teamRoles || isPartner(linked));
  for (const linked of [...stay, ...listsOf(app, rec.id).map((list) => list.id)]) await store.link(id, linked);
  return id;
}

const recordId = z.string();

export const answerNextEvent: Answered[] = [
  answer(heldEvent, { recordId, changes: z.record(z.string(), z.unknown()) }, async (sent, app) => {
    const event = _evRecById(app, sent.recordId);
    if (!event || !isHeldAgain(app, event, sent.changes)) return { ok: true };
    const guests = (await registrantsOf(app, sent.recordId)).get('registered')?.length ?? 0;
    if (!guests) return { ok: true };
    return { ok: true, held: { name: firstText(event.rec, 'name', 'title'), when: _evWhenWords(event.rec), guests } };
  }),
  answer(nextEvent, { recordId }, async (sent, app) => {
    const event = _evRecById(app, sent.recordId);
    return event ? { ok: true, id: await makeNext(app, event) } : refuse(404, 'This event is not on file any more.');
  }),
];
