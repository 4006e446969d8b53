import { z } from 'zod';
import { people } from '#contacts/server/door.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import type { Config } from '#core/shared/config.ts';
import { type SharedRoom, sharedRooms, zoneShares } from '../shared/share-routes.ts';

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
  return (Boolean(ownerInstallId) && ownerInstallId === installId) || (Boolean(ownerEmail) && ownerEmail?.toLowerCase() === userEmail?.trim().toLowerCase());
}

export const answerShares: Answered[] = [
  answer(sharedRooms, {}, (_, { store, loadConfig }) => {
    const config = loadConfig();
    return { ok: true, rooms: store.getAll('shared_room').map((room) => ({ ...room, mine: isMine(room, config) })) };
  }),
  answer(zoneShares, { forEntity: z.string().min(1) }, async ({ forEntity }, app) => {
    const all = app.store.getAll('zone_share');
    const addresses = all.length ? await addressesOf(app, forEntity) : new Set();
    return { ok: true, shares: all.filter(({ toEmail }) => addresses.has(toEmail.toLowerCase())) };
  }),
];
