import type { App } from '#core/server/app.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { eventsBase, noAddress } from '#core/shared/addresses.ts';
import { rooms, type FunctionAnswer } from '#zones/hub/server/door.ts';
import { namedUrl, nameOk, slugify, type LinkHolder, type LinkKind } from '../shared/named.ts';
import { eventPages } from './door.ts';

/** A published page, as it stands now. */
function pageOf(app: App, kind: LinkKind, id: string): (LinkHolder & { token?: string }) | undefined {
  const zone = kind === 'zone' ? app.store.get('prospect_room', id) : null;
  const page = kind === 'event' ? app.loadConfig().eventRooms?.find((room) => room.id === id) : { ...zone, token: zone?.roomToken };
  return page?.token ? page : undefined;
}

async function moveEvent(app: App, id: string, link: LinkHolder): Promise<void> {
  const { eventRooms } = await app.saveConfig((config) => ({
    eventRooms: config.eventRooms?.map((room) => (room.id === id ? { ...room, ...link } : room)),
  }));
  const room = eventRooms?.find((one) => one.id === id);
  const events = app.use(eventPages);
  const event = room?.token ? await events.eventRecByToken(room.token) : undefined;
  if (!room || !event) return;
  const { url = '', linkName } = link;
  const rec = await app.store.patch(event.type, event.rec.id, { eventUrl: url, registrationUrl: url, linkName });
  if (rec)
    await events
      .rebuildSequences(rec, event.type, url, room, app)
      .catch((error: unknown) => app.log(`[named-links] sequences not rebuilt: ${reasonOf(error)}`));
}

function move(app: App, kind: LinkKind, id: string, link: LinkHolder): Promise<unknown> {
  return kind === 'event' ? moveEvent(app, id, link) : app.store.patch('prospect_room', id, link);
}

/** Gives the failure, and nothing when it worked. */
async function askNames(app: App, op: string, fields: object): Promise<(Partial<FunctionAnswer> & { error: string }) | undefined> {
  const config = app.loadConfig();
  const base = eventsBase(config);
  if (!base) return { error: noAddress('eventRoomsUrl') };
  try {
    const asked = await app.use(rooms).askFunction(config, `${base}/${op}`, fields);
    return asked.worked ? undefined : { ...asked, error: asked.answer.error || `eventRooms /${op} ${asked.status}` };
  } catch (error) {
    return { error: reasonOf(error) };
  }
}

export async function claim(
  app: App,
  kind: LinkKind,
  id: string,
  rawName: string,
): Promise<Reply | { ok: true; name: string; url: string; tokenUrl: string }> {
  const name = slugify(rawName);
  if (!nameOk(name)) return refuse(400, 'A link name is 3 to 40 letters, numbers and dashes.');
  const target = pageOf(app, kind, id)?.token;
  if (!target) return refuse(400, kind === 'event' ? 'Publish the event page first.' : 'Publish the zone first.');
  const failed = await askNames(app, 'nameClaim', { name, kind, target });
  if (failed?.answer?.taken) return refuse(409, `"${name}" is taken. Try another name.`, { taken: true });
  if (failed) return refuse(400, failed.error, { taken: false });

  const page = pageOf(app, kind, id);
  const link = { url: namedUrl(app.loadConfig(), name), tokenUrl: page?.tokenUrl || page?.url || '' };
  await move(app, kind, id, { ...link, linkName: name });
  app.log(`[named-links] ${kind} ${id} -> /go/${name}`);
  return { ok: true, name, ...link };
}

export async function release(app: App, kind: LinkKind, id: string): Promise<Reply | { ok: true; url: string }> {
  const page = pageOf(app, kind, id);
  if (!page) return refuse(400, 'nothing published');
  if (!page.linkName) return { ok: true, url: page.url ?? '' };
  const failed = await askNames(app, 'nameRelease', { name: page.linkName });
  if (failed && failed.status !== 404) return refuse(400, failed.error);
  const now = pageOf(app, kind, id) ?? page;
  const url = now.tokenUrl || now.url || '';
  await move(app, kind, id, { url, linkName: undefined, tokenUrl: undefined });
  return { ok: true, url };
}
