import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import { newId, type BaseRecord } from '#core/shared/records.ts';
import { onlyGiven } from '#core/shared/only-filled.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { keep } from '#zones/links/shared/named.ts';
import { viewerOf } from '../shared/acts.ts';
import { _roomUrl } from '../shared/addresses.ts';
import type { QaEntry, ZonePayload } from '../shared/payload.ts';
import type { LostPage, OwnerAnswer, OwnerCall } from '../shared/operations.ts';
import { closesAt, isLive, type Zone } from '../shared/zone.ts';
import { withFreshMaterial } from './build/payload.ts';
import { rooms, type Publication, type Publishing } from './door.ts';
import { nextBuild } from './next-build.ts';
import { localOf } from './service/rooms.ts';
import { turns } from './turns.ts';

/** A zone whose first publish was asked for and not confirmed here: its page may be up. The id tells what the zone is about. */
interface ZoneStart extends BaseRecord {
  zoneId: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    zone_start: ZoneStart;
  }
}

/** A page that is down here must go down at the service too, however long that is away. */
export const takeDown: Retried<{ id: string; room: string; op: 'roomDelete' | 'roomErase' }> = {
  kind: 'zone take-down',
  attempt: ({ id, room, op }, app) =>
    app.use(turns)(id, async () => {
      const zone = app.store.get('prospect_room', id);
      const isBack = zone?.roomToken === room && isLive(zone);
      if (!isBack) await app.use(rooms)._roomFnCall(app.loadConfig(), { op, room });
    }),
};

export function zoneOn({ store }: App, id: string): Zone {
  const zone = store.get('prospect_room', id);
  if (!zone) throw new Refusal('This zone was not found.');
  return zone;
}

/** A zone that the user has published, now or once. */
export function ownZone(app: App, id: string): Zone & { roomToken: string } {
  const zone = zoneOn(app, id);
  if (zone.teamZone) throw new Refusal('A teammate shared this zone with you. Only they can change it.');
  if (!zone.roomToken) throw new Refusal('Publish the zone first.');
  return zone as Zone & { roomToken: string };
}

function asLost({ previewKey, passwordSet = false, ...zone }: Partial<Zone>): LostPage | undefined {
  const closes = closesAt(zone);
  return previewKey ? { previewKey, passwordSet, expiresAt: closes ? new Date(closes).toISOString() : '' } : undefined;
}

/** An answer to a reader outlives a publish that knows nothing of it; the owner withdraws it at its question. */
function withAnswers(payload: ZonePayload, stored: QaEntry[] = []): ZonePayload {
  const answers = stored.filter(({ at }) => at);
  if (!answers.length) return payload;
  const qa = (payload.qa ?? []).map((entry) => (entry.at ? entry : { ...answers.find(({ q }) => q === entry.q), ...entry }));
  return { ...payload, qa: [...qa, ...answers.filter(({ at }) => !qa.some((entry) => entry.at === at))] };
}

/** A reader's further links open the page as their own does. */
function withOtherLinks(payload: ZonePayload, links: Zone['otherLinks'] = {}): ZonePayload {
  const { viewers = {} } = payload;
  const others = Object.entries(links).flatMap(([ref, now]) => (viewers[now] ? [[ref, viewers[now]] as const] : []));
  return others.length ? { ...payload, viewers: { ...viewers, ...Object.fromEntries(others) } } : payload;
}

export function makePublishing(app: App): Publishing {
  const { store } = app;
  const inTurn = app.use(turns);
  const service = app.use(rooms);
  const isoNow = (): string => new Date(app.now()).toISOString();
  /** By zone, what was sent last and not confirmed: its readers may see it. */
  const unconfirmed = new Map<string, { content: ZonePayload; fields: Partial<Zone> }>();

  async function keepDown(id: string, room: string): Promise<void> {
    const waiting = await app.use(retries).waiting(takeDown);
    if (!waiting.some(({ key }) => key === room)) await app.use(retries).ensure(takeDown, room, { id, room, op: 'roomDelete' });
  }

  async function send(
    zone: Partial<Zone> & { id: string },
    call: OwnerCall<'roomPublish'>,
    fields: Partial<Zone> = {},
  ): Promise<OwnerAnswer<'roomPublish'>> {
    try {
      const payload = withOtherLinks(call.payload, fields.otherLinks ?? zone.otherLinks);
      const answer = await service._roomFnCall(app.loadConfig(), { ...call, payload });
      unconfirmed.delete(zone.id);
      return answer;
    } catch (error) {
      const { id, roomToken: room } = zone;
      if (isLive(zone)) unconfirmed.set(id, { content: call.payload, fields });
      // It was down, and the user is told that it still is.
      else if (room) app.after('a page that stays down', 0, () => keepDown(id, room));
      throw error;
    }
  }

  async function publish(id: string, publication: Publication): ReturnType<Publishing['publish']> {
    publication.atTurn?.();
    const { payload, fields, urlOf, atTurn: _atTurn, ...options } = publication;
    const config = app.loadConfig();
    const before = store.get('prospect_room', id);
    if (before?.teamZone) ownZone(app, id);
    const named = { ...before, ...fields, id };
    const content = structuredClone(withAnswers(payload, before?.content?.qa));
    content.publishedAt = nextBuild(app, before?.content);
    const of = { room: named.roomToken ?? '', local: localOf(named), lost: asLost(named) };
    const sent = { op: 'roomPublish', payload: content, ...of, ...options } as const;
    const {
      room,
      previewKey,
      passwordSet,
      notified = 0,
    } = await send({ ...before, id }, sent, {
      ...fields,
      ...(options.passwordHash !== undefined && { passwordSet: options.passwordHash !== '' }),
    });
    if (!room) throw new Error('function returned no room token');

    const url = urlOf?.(room) ?? _roomUrl(config, room, [named.entityName || named.title, firstText(config, 'companyName', 'orgName')]);
    const { unpublishedAt, unpublishReason: _, archivedAt, ...stored } = store.get('prospect_room', id) ?? ({ id } as Zone);
    // A page that comes up again is back in the lists: who reads it is reminded and told of again.
    const archived = !unpublishedAt && archivedAt ? { archivedAt } : {};
    const published = { roomToken: room, url, content, previewKey, passwordSet, publishedAt: content.publishedAt };
    const zone = await store.put('prospect_room', keep(config, { ...stored, ...archived, ...fields, id, ...published }));
    await app.use(retries).cancel(takeDown, room);
    return { zone, notified };
  }

  /** The service knows a page by the id of its zone, so a first publish that was cut short is taken up under the same one. */
  async function publishFirst(publication: Publication): ReturnType<Publishing['publish']> {
    const { entityType = '', entityId = '', variant = '' } = publication.fields;
    const start = [entityType, entityId, variant].join('|');
    const { zoneId } = store.get('zone_start', start) ?? (await store.put('zone_start', { id: start, zoneId: newId('Room-', 5) }));
    const published = await inTurn(zoneId, () => publish(zoneId, publication));
    await store.remove('zone_start', start);
    return published;
  }

  function liveZone(id: string): ReturnType<typeof ownZone> & { content: ZonePayload } {
    const zone = ownZone(app, id);
    if (!isLive(zone) || !zone.content) throw new Refusal('This zone is not published. Publish it again first.');
    return zone as ReturnType<typeof liveZone>;
  }

  /** To be called in the zone's turn. */
  async function sendAgain(
    zone: ReturnType<typeof liveZone>,
    payload: ZonePayload,
    { fields, ...options }: Parameters<Publishing['republish']>[2] = {},
  ): ReturnType<Publishing['republish']> {
    const of = { room: zone.roomToken, local: localOf(zone), lost: asLost(zone) };
    const sent = { op: 'roomPublish', payload, ...of, ...options } as const;
    const { notified = 0 } = await send(zone, sent, fields);
    const publishedAt = payload.publishedAt ?? zone.publishedAt;
    const stored = await store.patch('prospect_room', zone.id, { ...fields, content: payload, publishedAt });
    return { zone: stored ?? zone, notified };
  }

  /** Notes the take-down in the turn in which the record changes, and waits for its first attempt, which needs the next. */
  async function bringDown(
    id: string,
    op: 'roomDelete' | 'roomErase',
    change: (zone: Zone) => Promise<unknown>,
  ): Promise<{ error?: string }> {
    const { asked } = await inTurn(id, async () => {
      const zone = zoneOn(app, id);
      const room = !zone.teamZone && zone.roomToken;
      const [attempt, changed] = [room ? app.use(retries).ensure(takeDown, room, { id, room, op }) : undefined, change(zone)];
      await changed;
      return { asked: attempt };
    });
    const answer = await asked;
    return answer?.ok === false ? { error: answer.error } : {};
  }

  return {
    publish(publication) {
      const { id } = publication.fields;
      return id ? inTurn(id, () => publish(id, publication)) : publishFirst(publication);
    },
    republish: (id, change, more) =>
      inTurn(id, async () => {
        const zone = liveZone(id);
        const content = change(structuredClone(zone.content), zone);
        return content ? sendAgain(zone, content, more) : { zone, notified: 0 };
      }),
    confirm: (id, build) =>
      inTurn(id, async () => {
        const sent = unconfirmed.get(id);
        if (!sent || sent.content.publishedAt !== build) return;
        unconfirmed.delete(id);
        await store.patch('prospect_room', id, { ...sent.fields, content: sent.content, publishedAt: build });
      }),
    renew: (id) =>
      inTurn(id, async () => {
        const zone = liveZone(id);
        const renewal: Publication = { payload: await withFreshMaterial(app, zone, structuredClone(zone.content)), fields: zone };
        for (const hooks of app.gather('zones')) await hooks.beforeRenew?.(renewal, app);
        const { payload, ask } = renewal;
        const content = onlyGiven(payload) as ZonePayload;
        // Other documents for the chat are nothing new on the page.
        const quiet = isDeepStrictEqual({ ...content, ask }, { ...zone.content, ask });
        await sendAgain(zone, { ...content, publishedAt: nextBuild(app, zone.content) }, { quiet, ask });
      }),
    async unpublish(id, reason) {
      const { unpublishedAt = isoNow() } = ownZone(app, id);
      const unpublishReason = reason?.slice(0, 200) || undefined;
      return {
        unpublishedAt,
        ...(await bringDown(id, 'roomDelete', () => store.patch('prospect_room', id, { unpublishedAt, unpublishReason }))),
      };
    },
    remove: (id) => bringDown(id, 'roomErase', () => store.remove('prospect_room', id)),
    async stillOpen() {
      const waiting = await app.use(retries).waiting(takeDown);
      return new Map(waiting.map(({ key, lastError }) => [key, lastError || 'The service was not reached yet.']));
    },
    readdress: (id, ref, email) =>
      inTurn(id, async () => {
        const zone = ownZone(app, id);
        const viewer = viewerOf(zone, ref);
        if (!viewer) throw new Refusal('That reader is not on this zone.');
        const address = email.trim().toLowerCase();
        await service._roomFnCall(app.loadConfig(), { op: 'roomViewerEmail', room: zone.roomToken, ref, address });
        const viewers = { ...zone.content?.viewers, [ref]: { ...viewer, email: address } };
        return (await store.patch('prospect_room', id, { content: { ...zone.content, viewers } })) ?? zone;
      }),
  };
}
