import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { tableName } from '#core/shared/records.ts';
import { _transportProxyUrl } from '#team/sharing/shared/transport-settings.ts';
import { _zmCollect, longestAddress, mediaNamesIn, pictureIn, youngMs, ZM_URL_RE, type FoundPicture } from '../../shared/media.ts';
import { rooms } from '../door.ts';

const tidyEveryMs = 86_400_000;
const mostRemoved = 200;
/** What may be published later, and so keeps its pictures. */
const tablesWithPictures = ['prospect_room', 'room_draft', 'zone_template', 'zone_campaign', 'work_zone', 'buyer_zone'].map(tableName);

export function sha256(data: Uint8Array | string): string {
  return createHash('sha256').update(data).digest('hex');
}

export function _zmCanon(node: unknown, memo: Map<string, string> = new Map()): unknown {
  if (Array.isArray(node)) return node.map((item) => _zmCanon(item, memo));
  if (typeof node === 'object' && node) return Object.fromEntries(Object.entries(node).map(([key, value]) => [key, _zmCanon(value, memo)]));
  if (typeof node !== 'string') return node;
  const picture = memo.has(node) ? undefined : pictureIn(node);
  if (picture) memo.set(node, `img:${sha256(Buffer.from(picture.b64, 'base64'))}`);
  const name = node.length < longestAddress ? ZM_URL_RE.exec(node)?.[1] : undefined;
  return name ? `img:${name.toLowerCase()}` : (memo.get(node) ?? node);
}

/** Hands the service the pictures that it lacks, and puts their addresses in their places. */
export async function _zmOffload(app: App, config: Config, payload: object): Promise<void> {
  const places = new Map<string, FoundPicture[]>();
  await eachInSteps(_zmCollect(payload), (found) => {
    const h = sha256(Buffer.from(found.b64, 'base64'));
    places.set(h, [...(places.get(h) ?? []), found]);
  });
  if (!places.size) return;
  const service = app.use(rooms);
  const pictures = Array.from(places, ([h, [first]]) => ({ h, mime: first!.mime, b64: first!.b64 }));
  const { have, base } = await service._roomFnCall(config, { op: 'mediaHave', items: pictures.map(({ h, mime }) => ({ h, mime })) });
  const items = pictures.filter(({ h }) => !have.includes(h));
  const put = items.length ? (await service._roomFnCall(config, { op: 'mediaPut', items })).have : [];
  for (const h of [...have, ...put]) for (const { parent, key } of places.get(h) ?? []) parent[key] = base + h;
}

async function picturesOnFile({ store }: App): Promise<Set<string>> {
  const names = new Set<string>();
  for (const table of tablesWithPictures)
    await eachInSteps(await store.findLiteSoon(table, []), ({ id }) => {
      for (const name of mediaNamesIn(store.text(table, id) ?? '')) names.add(name);
    });
  return names;
}

/** Gives the figures of the run in words; a dry one only counts. */
async function tidy(app: App, config: Config, dry: boolean): Promise<string> {
  const service = app.use(rooms);
  const { items } = await service._roomFnCall(config, { op: 'mediaList' });
  const onFile = await picturesOnFile(app);
  const {
    used = [],
    young = [],
    spare = [],
  } = Object.groupBy(items, ({ h, inUse, ageMs }) => (inUse || onFile.has(h) ? 'used' : ageMs <= youngMs ? 'young' : 'spare'));
  const hs = spare.slice(0, mostRemoved).map(({ h }) => h);
  const removed = dry || !hs.length ? hs : (await service._roomFnCall(config, { op: 'mediaRemove', hs })).removed;
  const [left, failed] = [spare.length - hs.length, hs.length - removed.length];
  const figures = [
    `${items.length} stored, ${used.length} in use, ${young.length} too new to judge`,
    `${removed.length} ${dry ? 'would be removed' : 'removed'}`,
    left && `${left} left for next time`,
    failed && `${failed} failed`,
  ];
  return figures.filter(Boolean).join(', ');
}

/** Once a day, removes the stored pictures that no zone shows any more. */
export async function _zmSweepTick(app: App): Promise<void> {
  const config = app.loadConfig();
  const last = config.zmSweep?.lastRunMs;
  if (!config.userEmail || !_transportProxyUrl(config) || app.now() - (last ?? 0) < tidyEveryMs) return;
  try {
    const figures = await tidy(app, config, !last);
    await app.saveConfig({ zmSweep: { lastRunMs: app.now() } });
    app.log(`[zone-media] tidy${last ? '' : ' (count only, first time)'}: ${figures}`);
  } catch (error) {
    app.log(`[zone-media] tidy not done: ${reasonOf(error)}`);
  }
}
