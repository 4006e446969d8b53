import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { newId } from '#core/shared/records.ts';
import { heirs, type Heirs } from '#book/records/server/door.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { _transportProxyUrl } from '#team/sharing/shared/transport-settings.ts';
import { hideOwn, isHousekeeping, type Act } from '../../shared/acts.ts';
import type { Pulled } from '../../shared/operations.ts';
import { isLive, type Zone } from '../../shared/zone.ts';
import { publishing, rooms, workZoneHelpers, zoneDesk, type Arrival, type Merged, type ZoneActivity } from '../door.ts';
import { zoneOn } from '../publishing.ts';
import { turns } from '../turns.ts';

const mostOfSweep = 40;
const overlapMs = 60_000;
const bringBackMs = 60 * 60_000;
/** How far back a full read brings back what was said. */
const rereadMs = 30 * 86_400_000;
const spoken = new Set(['question', 'answer', 'comment']);
const markFields = ['viewLog', 'engage', 'engageTab', 'linksTaken'] as const;

/** An act that was stored and not yet followed up: whether it was news, and how many features had begun to follow it up. */
interface Left {
  zone: string;
  at: string;
  isNews: number;
  begun: number;
}

const keyOf = ({ kind, at, name = '' }: Act): string => `${kind}|${at}|${name}`;

/** Until its next publish a page names records by the ids that they had before a merge. */
function withHeirs(act: Act, heirOf: Heirs, { otherLinks = {} }: Zone): Act {
  const about = act.about?.replace(/(?<=^\w+:).+/, (id) => heirOf(id));
  const fields = Object.entries(act.fields ?? {}).map(([key, value]) => [key, /id$/i.test(key) ? heirOf(value) : value]);
  const ref = otherLinks[act.ref ?? ''];
  return { ...act, ...(ref && { ref }), ...(about && { about }), ...(act.fields && { fields: Object.fromEntries(fields) }) };
}

/** What changes a zone's acts waits for this turn, so that no pull brings back what was just removed. */
export const actsTurn = (id: string): string => `acts of ${id}`;

type Arrived = Arrival & { late: { act: Act; left: Left }[] };

export function newestAt(acts: readonly Act[] = [], floor: string = ''): string {
  return acts.reduce((newest, act) => (act?.at > newest ? act.at : newest), floor);
}

export function makeZoneActivity(app: App): ZoneActivity {
  const { store } = app;
  const inTurn = app.use(turns);
  const isoAt = (ms: number): string => new Date(ms).toISOString();
  /** The last pull of each zone: kept here, for one that brings nothing writes nothing. */
  const pulls = new Map<string, { order: number; error?: string }>();
  let pullCount = 0;
  let sweeping: Promise<void> | undefined;

  // The app may end after acts were stored and before the features have filed what they ask for.
  store.rawExec(
    'CREATE TABLE IF NOT EXISTS _zone_left (zone TEXT, at TEXT, isNews INTEGER, begun INTEGER DEFAULT 0, PRIMARY KEY (zone, at)) WITHOUT ROWID',
  );
  const leftIn = Map.groupBy(store.rawAll<Left>('SELECT * FROM _zone_left'), ({ zone }) => zone);
  /** The acts of a zone that were left so. */
  function takeLeft({ id, activity = [] }: Zone): { act: Act; left: Left }[] {
    const byTime = new Map(leftIn.get(id)?.map((left) => [left.at, left]));
    leftIn.delete(id);
    if (!byTime.size) return [];
    return activity.flatMap((act) => {
      const left = byTime.get(act?.at);
      return left ? { act, left } : [];
    });
  }
  const timesOf = (acts: readonly Act[]): string => JSON.stringify(acts.map(({ at }) => at));

  async function fetchSince(config: Config, room: string, since: string): Promise<Pulled> {
    const pulled = await app
      .use(rooms)
      ._roomFnCall(config, { op: 'roomActivity', room, since, ownDigest: Boolean(config.zoneDigestEnabled) });
    const { items = [], more } = pulled;
    if (!more || newestAt(items) <= since) return pulled;
    const later = await fetchSince(config, room, newestAt(items));
    return { ...later, items: [...items, ...(later.items ?? [])] };
  }

  async function fileTask({ cid, at, subject, notes }: Parameters<Arrival['fileTask']>[0]): Promise<string> {
    const id = newId('act');
    const on = { entityType: 'company', entityId: cid, companyId: cid };
    await store.put(
      'activity',
      // Without a day it would be on no list of what is to be done.
      { id, activityType: 'follow_up', subject, status: 'open', date: at, dueDate: _cfDayOf(at), source: 'work_zone', ...on, notes },
      { actor: 'zone' },
    );
    return id;
  }

  async function merge(id: string, pulled: Pulled, cursors: Partial<Zone> = {}): Promise<Arrived> {
    const zone = zoneOn(app, id);
    const known = new Set(zone.activity?.filter(Boolean).map(keyOf));
    const added = (pulled.items ?? []).flatMap((act) =>
      known.has(keyOf(act)) || !known.add(keyOf(act)) ? [] : withHeirs(act, app.use(heirs), zone),
    );
    const me = app.use(zoneDesk).me();
    const news = added.filter((act) => act.at > (pulled.quietBefore ?? '') && !isHousekeeping(act) && !hideOwn(zone, act, me));
    const late = takeLeft(zone);
    if (added.length)
      store.rawRun(
        `INSERT OR IGNORE INTO _zone_left (zone, at, isNews)
          SELECT ?, value, value IN (SELECT value FROM json_each(?)) FROM json_each(?)`,
        [id, timesOf(news), timesOf(added)],
      );
    const marks = Object.fromEntries(markFields.flatMap((field) => (pulled[field] ? [[field, pulled[field]]] : [])));
    const hasChanged = added.length > 0 || !isDeepStrictEqual({ ...zone, ...marks, ...cursors }, zone);
    // What came another way counts as no pull: the first one asks for all that readers did until then.
    const isPulled = cursors.pulledUntil !== undefined || zone.reread1120;
    const change = {
      ...marks,
      ...cursors,
      activity: [...(zone.activity ?? []), ...added],
      ...(isPulled && { lastPulledAt: isoAt(app.now()) }),
    };
    return {
      zone: (hasChanged && (await store.patch('prospect_room', id, change, { actor: 'zone' }))) || zone,
      added: [...late.map(({ act }) => act), ...added],
      news,
      late,
      fileTask,
    };
  }

  const broughtBack = new Map<string, number>();
  /** The service lost a page, or the latest of it, when it was put back from a backup. One that it refuses waits an hour. */
  function bringBack(id: string): void {
    if (Math.abs(app.now() - (broughtBack.get(id) ?? -Infinity)) < bringBackMs) return;
    broughtBack.set(id, app.now());
    app.after('a page that the service lost', 0, () => app.use(publishing).republish(id, (content) => content, { quiet: true }));
  }

  async function pull(config: Config, id: string): Promise<Arrived> {
    const zone = zoneOn(app, id);
    const { roomToken, reread1120, pulledUntil = '', lastPulledAt = '' } = zone;
    if (!roomToken) throw new Error('Publish the zone first.');
    const isOwn = isLive(zone) && !zone.teamZone && Boolean(zone.content && zone.previewKey);
    // The service's clock is not this computer's: ask from the newest act that it gave.
    const since = (reread1120 && pulledUntil && isoAt(Date.parse(pulledUntil) - overlapMs)) || '';
    const pulled = await fetchSince(config, roomToken, since).catch((error: unknown) => {
      if (isOwn && reasonOf(error) === 'room not found') bringBack(id);
      throw error;
    });
    if (isOwn && pulled.build !== undefined && pulled.build < (zone.publishedAt ?? '')) bringBack(id);
    if (isOwn && pulled.build) await app.use(publishing).confirm(id, pulled.build);
    const { oks = [] } = pulled;
    if (oks.length) app.after('approved colleagues', 0, () => app.use(workZoneHelpers)._teammateOkRun(id, oks));
    const cursor = { pulledUntil: newestAt(pulled.items, pulledUntil) };
    if (reread1120) return merge(id, pulled, cursor);
    const floor = isoAt(app.now() - rereadMs);
    const items = pulled.items?.filter(({ kind, at }) => at > lastPulledAt || (spoken.has(kind) && at > floor));
    // A lost computer has heard of what came before it left the page to this one.
    return merge(id, { ...pulled, items, quietBefore: lastPulledAt || pulledUntil }, { ...cursor, reread1120: isoAt(app.now()) });
  }

  /** The features hear of new acts after the zone's turn, so that they may take it themselves. */
  async function takeIn(id: string, work: () => Promise<Arrived>): Promise<Merged> {
    const arrival = await inTurn(actsTurn(id), work).catch((error: unknown) => reasonOf(error) || 'sync failed');
    if (typeof arrival === 'string') return { ok: false, error: arrival };
    // The booking page is no zone: its owner reads what comes there.
    const isHeard = arrival.added.length > 0 && arrival.zone.entityType !== 'booking';
    for (const [before, hooks] of isHeard ? app.gather('zones').entries() : []) {
      if (!hooks.onActs) continue;
      // Whoever had begun with an act may have told somebody, and is not to tell them twice.
      const late = arrival.late.flatMap(({ act, left }) => (left.isNews && left.begun <= before ? act : []));
      store.rawRun('UPDATE _zone_left SET begun = max(begun, ?) WHERE zone = ? AND at IN (SELECT value FROM json_each(?))', [
        before + 1,
        id,
        timesOf(arrival.added),
      ]);
      try {
        await hooks.onActs({ ...arrival, news: [...late, ...arrival.news] }, app);
      } catch (error) {
        app.log(`[zones] what came in ${id} was not followed up: ${reasonOf(error)}`);
      }
    }
    if (arrival.added.length)
      store.rawRun('DELETE FROM _zone_left WHERE zone = ? AND at IN (SELECT value FROM json_each(?))', [id, timesOf(arrival.added)]);
    return { ok: true, added: arrival.added, activity: arrival.zone.activity ?? [] };
  }

  async function _roomPullMerge(config: Config, { id }: Pick<Zone, 'id'>): Promise<Merged> {
    const merged = await takeIn(id, () => pull(config, id));
    pulls.set(id, { order: ++pullCount, error: merged.ok ? undefined : merged.error });
    return merged;
  }

  async function sweep(): Promise<void> {
    const config = app.loadConfig();
    if (!_transportProxyUrl(config)) return;
    const zones = await store.findLiteSoon('prospect_room', ['roomToken', 'unpublishedAt', 'entityType']);
    const orderOf = ({ id }: { id: string }): number => pulls.get(id)?.order ?? 0;
    const waiting = zones.filter((zone) => isLive(zone) && zone.entityType !== 'booking').toSorted((a, b) => orderOf(a) - orderOf(b));
    for (const zone of waiting.slice(0, mostOfSweep)) await _roomPullMerge(config, zone);
  }

  return {
    _roomPullMerge,
    _roomMergeItems: (_, { id }, pulled) => takeIn(id, () => merge(id, pulled)),
    _bzActivitySweep: () =>
      (sweeping ??= sweep()
        .catch((error: unknown) => app.log(`[buyer-zone] activity sweep: ${reasonOf(error)}`))
        .finally(() => (sweeping = undefined))),
    syncError: (id) => pulls.get(id)?.error,
  };
}
