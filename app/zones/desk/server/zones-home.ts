import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { capital } from '#core/shared/capital.ts';
import type { Config } from '#core/shared/config.ts';
import type { Refused } from '#core/shared/route.ts';
import { nextBuild, publishing, zoneDesk } from '#zones/hub/server/door.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { archiveZone, closesAt, zoneList, type Zone, type ZoneRow } from '#zones/hub/shared/zone.ts';
import { knownLook, LOOKS, normLook, siteOf, stampLook } from '#zones/looks/shared/zone-look.ts';
import { plainAddress } from '#zones/mails/shared/digest.ts';
import { kindOf, KINDS, zoneName } from '../shared/kinds.ts';
import { cut, needs } from '../shared/needs.ts';
import type { BulkOp, BulkReport, HomeRow, Need, Summary, ZonesHome } from '../shared/routes.ts';

/** Of a zone's record, the little that the list's row doesn't tell. */
type Outline = Pick<Zone, 'updatedAt' | 'publishedAt' | 'content'>;
type Outlines = ReadonlyMap<string, Outline>;
/** A record may hold megabytes, so each is read once after it was written. */
export const outlineCache: Service<Map<string, Outline>> = service('the outlines of zones');

async function outlinesOf(app: App, rooms: ZoneRow[]): Promise<Outlines> {
  const kept = app.use(outlineCache);
  const stamps = await app.store.findLiteSoon('prospect_room', ['updatedAt']);
  const written = new Map(stamps.map(({ id, updatedAt }) => [id, updatedAt]));
  await eachInSteps(rooms, ({ id }) => {
    const zone = (!kept.has(id) || (kept.get(id)?.updatedAt || '') !== (written.get(id) || '')) && app.store.get('prospect_room', id);
    if (!zone) return;
    const { look = '', lookSet, siteLookId = '', viewers = {} } = zone.content ?? {};
    kept.set(id, {
      updatedAt: zone.updatedAt ?? '',
      publishedAt: zone.publishedAt ?? '',
      content: { look, siteLookId, viewers, ...(lookSet && { lookSet }) },
    });
  });
  return kept;
}

export function lookOf(record: Outline | undefined, config: Config): { key: string; label: string; picked: boolean } {
  const { look, lookSet, siteLookId } = record?.content ?? {};
  const [saved, name, picked] = [siteOf(config, siteLookId), normLook(look) || 'clean', Boolean(lookSet)];
  if (look !== 'site') return { key: name, label: capital(name), picked };
  return { key: siteLookId ? `site:${siteLookId}` : 'site', label: cut(saved?.name || saved?.host, 60) || 'Website', picked };
}

const isLookFixed = (room: ZoneRow): boolean => room.entityType === 'work_zone' || ['home', 'shared'].includes(kindOf(room));

export function rows(rooms: ZoneRow[], waiting: Need[], records: Outlines, config: Config): HomeRow[] {
  const byZone = Map.groupBy(waiting, ({ roomId }) => roomId);
  const byName = Map.groupBy(rooms, (room) => `${kindOf(room)} ${zoneName(room)}`);
  /** A merge may bring an account two zones, which only their titles tell apart. */
  function nameOf(room: ZoneRow): string {
    const [name, title = ''] = [zoneName(room), room.title];
    if (byName.get(`${kindOf(room)} ${name}`)!.length < 2 || !title) return name;
    return title.includes(name) ? title : `${name} · ${title}`;
  }
  return rooms.map((room) => {
    const [record, kind] = [records.get(room.id), kindOf(room)];
    const look = lookOf(record, config);
    return {
      id: room.id,
      name: cut(nameOf(room), 160),
      kind,
      kindLabel: KINDS[kind],
      entityType: cut(room.entityType, 40),
      entityId: cut(room.entityId, 80),
      variant: cut(room.variant, 20),
      url: cut(room.url, 400),
      live: room.published,
      expired: closesAt(room) < Date.now(),
      archived: Boolean(room.archivedAt),
      needs: byZone.get(room.id)?.length ?? 0,
      unanswered: room.unanswered,
      views: room.views,
      lastActivityAt: cut(room.lastActivityAt || room.lastViewAt, 40),
      lastActivityName: cut(room.lastActivityAt ? room.lastActivityName : room.lastViewName, 120),
      lastViewName: cut(room.lastViewName, 120),
      // The record is written with each visit, which brings nothing new to its readers.
      updatedAt: cut(record?.publishedAt || room.publishedAt, 40),
      look: look.label,
      lookKey: look.key,
      lookPicked: look.picked,
      lookFixed: isLookFixed(room),
      people: room.partnerPeople ?? 0,
      syncError: cut(room.syncError, 200),
      stillOpen: cut(room.stillOpen, 200),
    };
  });
}

/** A person on three zones counts once. */
export function peopleOn(rooms: ZoneRow[], records: Outlines): number {
  const live = rooms.filter(({ published, archivedAt }) => published && !archivedAt);
  const readers = live.flatMap(({ id }) => Object.values(records.get(id)?.content?.viewers ?? {}));
  return new Set(readers.flatMap(({ email }) => plainAddress(email) || [])).size;
}

export function summary(all: HomeRow[], waiting: Need[]): Omit<Summary, 'people'> {
  const listed = all.filter(({ archived }) => !archived);
  const live = listed.filter((row) => row.live && !row.expired);
  return {
    live: live.length,
    total: listed.length,
    archived: all.length - listed.length,
    needs: waiting.length,
    lastUpdate:
      live
        .map(({ updatedAt }) => updatedAt)
        .sort()
        .at(-1) ?? '',
    kinds: Object.fromEntries([...Map.groupBy(listed, ({ kind }) => kind)].map(([kind, { length }]) => [kind, length])),
  };
}

export async function readHome(sent: { sync?: string }, app: App): Promise<ZonesHome | Refused> {
  const list = await app.api(zoneList, sent);
  if (!list.ok) return list;
  const [config, waiting, records] = [app.loadConfig(), needs(await app.use(zoneDesk).events()), await outlinesOf(app, list.rooms)];
  const all = rows(list.rooms, waiting, records, config);
  const names = new Map(all.map(({ id, name }) => [id, name]));
  const saved = (config.siteLooks ?? []).map(({ id, name, host }) => ({ key: `site:${id}`, label: name || host }));
  return {
    ok: true,
    // Many zones share a title; the account tells them apart.
    needs: waiting.map((need) => ({ ...need, roomName: names.get(need.roomId) ?? need.roomName })),
    rows: all,
    summary: { ...summary(all, waiting), people: peopleOn(list.rooms, records) },
    looks: [...LOOKS.map((key) => ({ key, label: capital(key) })), ...saved],
  };
}

/** False where the zone is left as it is. A page that was taken down stays down. */
async function change(app: App, room: ZoneRow, op: BulkOp, look: string): Promise<boolean> {
  if (op === 'archive' || op === 'unarchive') {
    if (Boolean(room.archivedAt) === (op === 'archive')) return false;
    const answer = await app.api(archiveZone, { id: room.id, on: op === 'archive' });
    if (!answer.ok) throw new Error(answer.error);
    return true;
  }
  if (!room.published || room.teamZone || (op === 'look' && isLookFixed(room))) return false;
  if (op === 'look') {
    const restyled = (content: ZonePayload): ZonePayload =>
      stampLook({ ...content, publishedAt: nextBuild(app, content) }, app.loadConfig(), look);
    // Other colours are no news to whoever asked to hear of some.
    await app.use(publishing).republish(room.id, restyled, { quiet: true });
    return true;
  }
  for (const hooks of app.gather('zones')) if (await hooks.renew?.(room, app)) return true;
  await app.use(publishing).renew(room.id);
  return true;
}

export async function changeMany(
  { op, ids, look: wanted }: { op: BulkOp; ids: string[]; look?: string },
  app: App,
): Promise<BulkReport | Refused> {
  const look = knownLook(app.loadConfig(), wanted);
  if (op === 'look' && !look) return { ok: false, error: 'That look is not there any more.' };
  const rooms = new Map((await app.use(zoneDesk).rows()).map((room) => [room.id, room]));
  const results: BulkReport['results'] = [];
  for (const id of new Set(ids)) {
    try {
      const room = rooms.get(id);
      if (!room) throw new Error('That zone was not found.');
      results.push({ id, ok: true, ...(!(await change(app, room, op, look)) && { skipped: true }) });
    } catch (error) {
      results.push({ id, ok: false, error: reasonOf(error) });
    }
  }
  const [failed, skipped] = [results.filter(({ ok }) => !ok).length, results.filter((one) => one.skipped).length];
  return { ok: true, done: results.length - failed - skipped, skipped, failed, results };
}
