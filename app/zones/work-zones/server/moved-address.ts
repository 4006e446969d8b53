import type { App } from '#core/server/app.ts';
import type { AddressMove } from '#team/sharing/server/door.ts';
import { personKey } from '../shared/rules.ts';
import { workZones } from './door.ts';

/** A teammate who reads a Work Zone has another address: the mails about it go there, and their accounts stay on it. */
export async function followReader({ from, to }: AddressMove, app: App): Promise<void> {
  const zones = app.use(workZones);
  const isThem = ({ email }: { email?: string }): boolean => personKey(email) === from;
  for (const zone of zones.all()) {
    const isTheirs = isThem(zone);
    // Who has a page under the new address as well goes on with both.
    if (isTheirs ? zones.find(to) : !zone.readers?.some(isThem)) continue;
    await zones.change(zone, ({ readers }) =>
      isTheirs ? { email: to } : { readers: readers?.map((one) => (isThem(one) ? { ...one, email: to } : one)) },
    );
  }
}
