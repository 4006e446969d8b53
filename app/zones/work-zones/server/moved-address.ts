// A teammate who reads a Work Zone has another address: their page, their link and the mails about it go on under that.
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { AddressMove } from '#team/sharing/server/door.ts';
import { publishing } from '#zones/hub/server/door.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { personKey } from '../shared/rules.ts';
import { workZones } from './door.ts';

/** The reference in their link stays. Where the service can't be told now, the next publish tells it. */
async function readdress(app: App, { roomId = '' }: WorkZone, { from, to }: AddressMove): Promise<void> {
  const { content } = app.store.get('prospect_room', roomId) ?? {};
  const [ref = '', viewer] = Object.entries(content?.viewers ?? {}).find(([, { email }]) => personKey(email) === from) ?? [];
  if (!viewer) return;
  await app
    .use(publishing)
    .readdress(roomId, ref, to)
    .catch(async (error: unknown) => {
      app.log(`[work-zone] the service does not know of the new address ${to} yet: ${reasonOf(error)}`);
      await app.store.patch('prospect_room', roomId, {
        content: { ...content, viewers: { ...content?.viewers, [ref]: { ...viewer, email: to } } },
      });
    });
}

export async function followReader(moved: AddressMove, app: App): Promise<void> {
  const { from, to } = moved;
  const zones = app.use(workZones);
  const isThem = ({ email }: { email?: string }): boolean => personKey(email) === from;
  for (const zone of zones.all()) {
    const isTheirs = isThem(zone);
    // Who has a page under the new address as well goes on with both.
    if (isTheirs ? zones.find(to) : !zone.readers?.some(isThem)) continue;
    await readdress(app, zone, moved);
    await zones.change(zone, ({ readers }) =>
      isTheirs ? { email: to } : { readers: readers?.map((one) => (isThem(one) ? { ...one, email: to } : one)) },
    );
  }
}
