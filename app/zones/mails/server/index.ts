import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { addressList, colleagues, digestAudience, switchReminders } from '../shared/digest.ts';
import { colleaguesOf, coveredZones, recipientsOf } from './audience.ts';
import { _zoneDigestSweep, digestSweeps } from './digest.ts';
import { zoneMails } from './door.ts';
import { answerInvites, followReader } from './invites.ts';
import { _zoneMailAssets } from './logos.ts';
import { sendReminders } from './reminders.ts';

const minute = 60_000;

export const zoneMail: ServerFeature = {
  services: [
    provide(digestSweeps, () => ({ running: false })),
    provide(zoneMails, (app) => ({ _zoneMailAssets: () => _zoneMailAssets(app) })),
  ],
  routes: [
    ...answerInvites,
    answer(digestAudience, {}, async (_, app) => {
      const covered = await coveredZones(app);
      return {
        ok: true,
        scope: app.loadConfig().zoneDigestScope ?? 'assigned',
        activeZones: covered.length,
        recipients: await recipientsOf(app, covered),
      };
    }),
    answer(colleagues, {}, async (_, app) => ({ ok: true, people: await colleaguesOf(app) })),
    answer(switchReminders, { id: z.string(), off: z.boolean() }, async ({ id, off }, { store }) =>
      (await store.patch('prospect_room', id, { remindersOff: off })) ? { ok: true } : refuse(404, 'That zone was not found.'),
    ),
  ],
  behaviours: ({ loadConfig }) => [
    {
      name: 'Zone reminders',
      when: 'somebody who was invited to a zone has not opened it',
      // eslint-disable-next-line unicorn/no-thenable -- a sentence
      then: 'mails them a reminder after 3 days, and one more a week later',
      cadence: 'hourly',
      status: 'on',
      where: 'Shares → a zone’s Usage',
    },
    {
      name: 'Zones daily digest',
      when: 'readers did something in your zones',
      // eslint-disable-next-line unicorn/no-thenable -- a sentence
      then: 'mails you and each zone’s team a summary',
      cadence: 'daily',
      status: loadConfig().zoneDigestEnabled ? 'on' : 'off',
      where: 'Shares → Daily digest',
    },
  ],
  onWrite: followReader,
  async addressMoved({ from, to }, { loadConfig, saveConfig }) {
    const moved = (text: string): string => [...new Set(addressList(text).map((one) => (one === from ? to : one)))].join(', ');
    const { zoneDigestEmails = '', zoneDigestOff = '' } = loadConfig();
    if ([zoneDigestEmails, zoneDigestOff].some((text) => addressList(text).includes(from)))
      await saveConfig({ zoneDigestEmails: moved(zoneDigestEmails), zoneDigestOff: moved(zoneDigestOff) });
  },
  start(app) {
    app.every('the zones digest', 10 * minute, () => _zoneDigestSweep(app));
    app.every('reminders of zones that were never opened', 60 * minute, () => sendReminders(app));
  },
};
