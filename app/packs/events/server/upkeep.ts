/** What is kept true of events in the background. */
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { counted } from '#core/shared/counted.ts';
import { type AnyRecord, isTableName, tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { sendQueue } from '#outreach/sequences/server/door.ts';
import { _evAnchorMs, _evStartHM, _evZoneOf } from '#outreach/sequences/shared/event-times.ts';
import { hourMs, minuteMs } from '#outreach/sequences/shared/schedule.ts';
import type { EventPages } from '#zones/links/server/door.ts';
import { namedUrl } from '#zones/links/shared/named.ts';
import { _evDateOf, _evWindowMs } from '#day/calendar/shared/event-clock.ts';
import { isCalledOff } from '../shared/event.ts';
import { hostBrief } from '../shared/evening/routes.ts';
import { eventRecords } from './door.ts';
import { isOwnEvent } from './records.ts';

/** Whether what its reminders are dated by has changed. */
export function movedEvent(before: AnyRecord, now: AnyRecord): boolean {
  const when = (event: AnyRecord): string => JSON.stringify([_evDateOf(event), _evWindowMs(event).startsAt]);
  return when(before) !== when(now);
}

/** Day-of reminders that were queued before events had clocks of their own. A second run moves nothing. */
export async function _evHealDayOfZones(app: App): Promise<number> {
  const { store, log } = app;
  let moved = 0;
  try {
    for (const row of await store.find('scheduled_email', { status: 'pending' })) {
      if (row.anchor !== 'event_day_of' || !row.sequenceId) continue;
      const { eventId = '' } = store.get('sequence', row.sequenceId) ?? {};
      const tables = ['marketing_event', 'event', 'open_house', 'showing_day'].filter(isTableName).map(tableName);
      const event = eventId ? tables.map((table) => store.get(table, eventId)).find(Boolean) : undefined;
      const [, year, month, day] =
        /(\d{4})-(\d\d)-(\d\d)/.exec(firstText(event ?? {}, 'date', 'start_date', 'eventDate', 'startsAt')) ?? [];
      if (!event || !year || !_evZoneOf(event)) continue;
      const at = _evAnchorMs('event_day_of', Number(year), Number(month) - 1, Number(day), event, row.contactId ?? '');
      if (at === null || at < app.now() + 10 * minuteMs || Math.abs(at - Date.parse(row.dueAt ?? '')) <= minuteMs) continue;
      const fields = { dueAt: new Date(at).toISOString(), dueAtWas: row.dueAt ?? '', zoneFixedAt: new Date(app.now()).toISOString() };
      if (await app.use(sendQueue).change(row.id, ['pending'], fields)) moved += 1;
    }
  } catch (error) {
    log(`[events] day-of zone heal: ${reasonOf(error)}`);
  }
  if (moved) log(`[events] ${counted(moved, 'day-of reminder')} moved to the event's own time zone`);
  return moved;
}

/** Events to come that were written before a time kept the clock that it is meant on: it is this computer's, wherever that goes. */
export async function keepOlderZones(app: App): Promise<void> {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  for (const type of app.use(eventRecords).types())
    for (const event of await app.store.find(type)) {
      await pause();
      if (!_evStartHM(event) || _evZoneOf(event) || _evWindowMs(event).startsAt < app.now() || !isOwnEvent(app, event)) continue;
      await app.store.patch(type, event.id, { timeZone } as object, { actor: 'system', reason: 'the clock of its time' });
    }
}

const briefAheadMs = 4 * hourMs;

/** An event without a time that can be read counts as one at six. */
function startOf(event: AnyRecord): number {
  const date = _evDateOf(event);
  if (!date) return 0;
  return _evStartHM(event) ? _evWindowMs(event).startsAt : new Date(date.getFullYear(), date.getMonth(), date.getDate(), 18).getTime();
}

/** Mails the hosts their brief four hours before an event, once. */
export async function hostBriefSweep(app: App): Promise<void> {
  const { store, now, use } = app;
  if (!app.answers(hostBrief)) return;
  for (const type of use(eventRecords).types()) {
    for (const event of await store.find(type)) {
      await pause();
      const startsAt = startOf(event);
      // An event that moved since has another brief.
      const isBriefed = Date.parse(firstText(event, 'hostBriefSentAt')) >= startsAt - briefAheadMs;
      if (isCalledOff(event) || isBriefed || startsAt <= now() || startsAt > now() + briefAheadMs) continue;
      // A colleague's event is their install's to write about.
      if (!isOwnEvent(app, event)) continue;
      // Noted before it goes, so that it goes once; one that reached nobody is tried again.
      await store.patch(type, event.id, { hostBriefSentAt: new Date(now()).toISOString() });
      const answer = await app.api(hostBrief, { recordId: event.id }).catch(() => ({ ok: false as const }));
      if (!answer.ok || !answer.sent) await store.patch(type, event.id, { hostBriefSentAt: event['hostBriefSentAt'] });
    }
  }
}

/** After an event's page got another address: its mails lead there too, and keep every word that was changed by hand. */
export function makeEventPages(app: App): EventPages {
  const { store, use } = app;
  return {
    eventRecByToken: async (token) => (await use(eventRecords).byToken(token)) ?? undefined,
    async rebuildSequences({ id: eventId }, _type, url, { token = '', tokenUrl = '' }) {
      const [names, ownToken] = [namedUrl(app.loadConfig(), ''), new RegExp(String.raw`https?://[^\s"'<>]+/e/${token}`, 'g')];
      const moved = (text = ''): string => {
        const byName = names
          ? text
              .split(names)
              .map((part, at) => (at ? url + part.replace(/^[a-z0-9-]+/, '') : part))
              .join('')
          : text;
        return url === tokenUrl ? byName : byName.replace(ownToken, url);
      };
      for (const { id } of await store.find('followup', { eventId })) {
        const { body, subject } = store.get('followup', id) ?? {};
        await store.patch('followup', id, { body: moved(body), subject: moved(subject) }, { onlyChanges: true });
      }
    },
  };
}
