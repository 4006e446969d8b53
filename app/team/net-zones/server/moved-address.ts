// Somebody on a zone has another address. The zone goes on knowing them by the one that their signed changes bear.
import type { AddressMove } from '#team/sharing/server/door.ts';
import type { App } from '#core/server/app.ts';
import type { Person } from '../shared/net-zone.ts';
import { _netZone } from './engine.ts';
import { sendRoster } from './pages.ts';

export async function followAddress({ from, to, installId, isOwn }: AddressMove, app: App): Promise<void> {
  const engine = app.use(_netZone);
  const isThem = (person: Person): boolean =>
    (person.reachedAt ?? person.email) === from && (!person.installId || person.installId === installId);
  for (const { id } of await app.store.find('net_zone'))
    await engine.inTurn(id, async (zone) => {
      const moved = zone ? [zone.owner, ...zone.members].filter(isThem) : [];
      if (!zone || !moved.length) return;
      for (const person of moved) person.reachedAt = to;
      await engine.save(zone);
      // Whoever hears from the new address learns of it; the owner tells the others.
      if (zone.role === 'owner') await sendRoster(engine, zone);
      else if (isOwn && zone.status === 'live') await engine.send(zone, zone.owner.email, 'netzone_need', { need: {} });
    });
}
