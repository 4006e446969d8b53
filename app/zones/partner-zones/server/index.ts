import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { Reply, refuse } from '#core/server/reply.ts';
import { teammateApprovals } from '#zones/hub/server/door.ts';
import { NOTIFY } from '#zones/hub/shared/work-zone.ts';
import { addPeople, listPartners, partnerStatus, removePerson, setUpPartner } from '../shared/partner-zone.ts';
import { approvals } from './approvals.ts';
import { compose, takeForm } from './compose.ts';
import { closeDue, noteLeavers } from './leavers.ts';
import { customerReaders, makeCustomerReaders } from './other-zones.ts';
import { addPeopleTo, removePersonFrom, setup, status, sync } from './partner-pages.ts';
import { makePartners, partners } from './partners.ts';

const text = z.string().optional();
const ids = z.array(z.string());

export const partnerZones: ServerFeature = {
  services: [provide(teammateApprovals, () => approvals), provide(partners, makePartners), provide(customerReaders, makeCustomerReaders)],
  routes: [
    answer(partnerStatus, { partnerId: z.string(), light: text }, async ({ partnerId, light }, app) => {
      const found = await status(app, partnerId, light === '1');
      // A record's card asks without knowing whether the record is a partner.
      if (!found && light === '1') return new Reply(404, { 'content-type': 'application/json' }, '{"ok":false}');
      return found ?? refuse(404, 'That partner is not on file.');
    }),
    answer(listPartners, {}, async (_, app) => {
      const live = new Map<string, number>();
      for (const { partnerId, roomId, unpublishedAt } of app.store.findLite('work_zone', ['partnerId', 'roomId', 'unpublishedAt']))
        if (partnerId && roomId && !unpublishedAt) live.set(String(partnerId), (live.get(String(partnerId)) ?? 0) + 1);
      return { ok: true, partners: await app.use(partners).list(live) };
    }),
    answer(
      setUpPartner,
      {
        partnerId: z.string(),
        people: z.array(z.object({ id: text, name: text, title: text, email: z.string() })).min(1, 'Tick at least one person.'),
        excluded: ids,
        tell: z.string(),
        notify: z.enum(NOTIFY),
        share: z.record(z.string(), ids),
        show: z.record(z.string(), z.boolean()),
        extra: ids,
      },
      async (sent, app) => ({ ok: true, ...(await setup(app, sent)) }),
    ),
    answer(addPeople, { id: z.string(), people: z.array(z.object({ email: z.string(), name: text })) }, ({ id, people }, app) =>
      addPeopleTo(app, id, people),
    ),
    answer(removePerson, { id: z.string(), email: z.string() }, ({ id, email }, app) => removePersonFrom(app, id, email)),
  ],
  mergedLists: ['wins', 'events', 'zoneShares'],
  onWrite: noteLeavers,
  start(app) {
    app.after('the pages of who left a partner before the app stopped', 5000, () => closeDue(app));
  },
  workZones: {
    beforeSweep: sync,
    compose,
    forms: { wz_win: takeForm, wz_event: takeForm, wz_about: takeForm, wz_share: takeForm, wz_entry_remove: takeForm },
  },
};
