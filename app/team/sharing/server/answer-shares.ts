import { z } from 'zod';
import { people } from '#book/contacts/server/door.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import type { Config } from '#core/shared/config.ts';
import { tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { plainName } from '../shared/plain-name.ts';
import { ownedRecord, type SharedRoom, sharedRooms, zoneShares } from '../shared/share-routes.ts';

const recordFields = ['companyName', 'name', 'sharedFromRoom'] as const;

/** The addresses of the people of a record. */
async function addressesOf({ store, use }: App, id: string): Promise<ReadonlySet<string>> {
  const members = await use(people).of({ companyId: id });
  const linked = store.findLeanIds('contact', [id, ...store.getLinked(id)]);
  return new Set([...members.map(({ record }) => record), ...linked].flatMap(({ email }) => email?.trim().toLowerCase() || []));
}

/** Whether this install or its user shared it; a view from before owners were noted is the user's own. */
function isMine({ guestRoom, ownerInstallId, ownerEmail }: SharedRoom, { installId, userEmail }: Config): boolean {
  if (guestRoom) return false;
  if (!ownerInstallId && !ownerEmail) return true;
  return (
    (Boolean(ownerInstallId) && ownerInstallId === installId) ||
    (Boolean(ownerEmail) && ownerEmail?.toLowerCase() === userEmail?.trim().toLowerCase())
  );
}

/** The record itself where it was shared from, else the copy made of the view, else a record of the same name. */
async function ownRecordOf(
  store: Store,
  { id, rootType = 'company', rootOriginId = '', title, rootLabel }: SharedRoom,
): Promise<{ id: string; name: string; type: string } | null> {
  const type = tableName(rootType);
  const names = new Set([title, rootLabel].map((name) => plainName(name ?? '')).filter(Boolean));
  const [origin] = store.findLiteIds(type, recordFields, [rootOriginId]);
  let [copy, namesake]: (typeof origin)[] = [];
  await eachInSteps(origin ? [] : await store.findLiteSoon(type, recordFields), (row) => {
    if (row.sharedFromRoom === id) copy = row;
    else if (!namesake && names.has(plainName(firstText(row, 'companyName', 'name')))) namesake = row;
    return !copy;
  });
  const own = origin ?? copy ?? namesake;
  return own ? { id: own.id, name: firstText(own, 'companyName', 'name'), type } : null;
}

export const answerShares: Answered[] = [
  answer(sharedRooms, {}, (_, { store, loadConfig }) => {
    const config = loadConfig();
    return { ok: true, rooms: store.getAll('shared_room').map((room) => ({ ...room, nodes: undefined, mine: isMine(room, config) })) };
  }),
  answer(ownedRecord, { roomId: z.string() }, async ({ roomId }, { store }) => {
    const room = store.get('shared_room', roomId);
    return { ok: true, owned: room && (await ownRecordOf(store, room)) };
  }),
  answer(zoneShares, { forEntity: z.string().min(1) }, async ({ forEntity }, app) => {
    const all = app.store.getAll('zone_share');
    const addresses = all.length ? await addressesOf(app, forEntity) : new Set();
    return { ok: true, shares: all.filter(({ toEmail }) => addresses.has(toEmail.toLowerCase())) };
  }),
];
