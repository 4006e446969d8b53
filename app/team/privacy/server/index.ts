import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import {
  allowPerson,
  duePeople,
  eraseDue,
  erasePerson,
  exportPerson,
  findPerson,
  keepPeople,
  type PrivacyStatus,
  privacyStatus,
  reportPerson,
  saveRetention,
} from '../shared/privacy.ts';
import { keepFindable, leftPeople, settleLeft } from './colleagues.ts';
import { erasedAddresses, makeErasedAddresses } from './erased-addresses.ts';
import { makePeople, people } from './people.ts';
import { _makePrivacy, _privacy } from './person.ts';
import { rememberErases } from './put-back.ts';
import { GRACE_DAYS, makeRetention, PERIODS, retention } from './retention.ts';

const minute = 60_000;
const mostDue = 500;
const text = z.string().max(1000).optional();
const key = { id: text, email: text };
const ids = z.array(z.string()).max(10_000);
const unconfirmed = (): Reply => refuse(400, 'Type ERASE to confirm.');

async function statusOf(app: App): Promise<PrivacyStatus> {
  const readded = await app.use(erasedAddresses).check();
  const settings = app.use(retention).settings();
  const state = app.store.get('privacy_state', 'retention');
  return {
    ok: true,
    retention: settings,
    periods: PERIODS,
    graceDays: GRACE_DAYS,
    due: settings.months ? (state?.due ?? 0) : 0,
    undated: state?.undated ?? 0,
    lastSweepAt: state?.lastSweepAt ?? '',
    lastAuto: state?.lastAuto ?? null,
    readded,
    left: await leftPeople(app),
    requests: app.use(_privacy).requests(),
  };
}

export const privacy: ServerFeature = {
  tables: { unaudited: ['privacy_erased', 'privacy_left', 'privacy_request', 'privacy_state'] },
  services: [
    provide(people, makePeople),
    provide(erasedAddresses, makeErasedAddresses),
    provide(_privacy, _makePrivacy),
    provide(retention, makeRetention),
  ],
  routes: [
    answer(findPerson, { q: z.string().max(1000) }, ({ q }, app) => app.use(_privacy).find(q)),
    answer(reportPerson, key, (asked, app) => app.use(_privacy).report(asked)),
    answer(exportPerson, key, (asked, app) => app.use(_privacy).fullReport(asked)),
    answer(erasePerson, { ...key, confirm: z.string(), ref: text }, ({ id, email, confirm, ref }, app) =>
      confirm === 'ERASE' ? app.use(_privacy).erase({ id, email }, { ref }) : unconfirmed(),
    ),
    answer(privacyStatus, {}, (_, app) => statusOf(app)),
    answer(allowPerson, { id: z.string() }, ({ id }, app) => app.use(erasedAddresses).allow(id)),
    answer(saveRetention, { months: z.number().optional(), mode: text }, async (sent, app) => {
      const stored = app.use(retention).settings();
      const { months, mode } = { ...stored, ...sent };
      if (months !== 0 && !PERIODS.some((period) => period === months)) return refuse(200, 'Choose one of the periods offered.');
      await app.saveConfig(({ privacyRetention: before }) => {
        const autoSince = before?.mode === 'auto' ? before.autoSince : new Date(app.now()).toISOString();
        return { privacyRetention: mode === 'auto' ? { months, mode, ...(autoSince && { autoSince }) } : { months, mode: 'review' } };
      });
      return { ok: true, months, due: (await app.use(retention).sweep()).due ?? (await app.use(retention).due(months)).list.length };
    }),
    answer(duePeople, {}, async (_, app) => {
      const { due, settings } = app.use(retention);
      const { list, undated } = await due(settings().months);
      return { ok: true, list: list.slice(0, mostDue), total: list.length, undated };
    }),
    answer(keepPeople, { ids, reason: text, until: text }, async (sent, app) => ({
      ok: true,
      kept: await app.use(retention).keep(sent.ids, sent.reason, sent.until),
    })),
    answer(eraseDue, { ids, confirm: z.string() }, async (sent, app) => {
      if (sent.confirm !== 'ERASE') return unconfirmed();
      // Who wrote, or got a deal, since the list was read is not due any more.
      const { due, settings } = app.use(retention);
      const isDue = new Set((await due(settings().months)).list.map(({ id }) => id));
      const left = sent.ids.filter((id) => isDue.has(id));
      if (!left.length) return refuse(200, 'None of them is due any more.');
      const erased = await app.use(_privacy).erase({ ids: left }, { ref: 'From the retention list' });
      return erased instanceof Reply ? erased : { ...erased, people: erased.receipt.people };
    }),
  ],
  beforeWrite: (incoming, app) => app.use(erasedAddresses).markAgain(incoming),
  onWrite(write, app) {
    app.use(erasedAddresses).tellAgain(write);
    return Promise.all([app.use(erasedAddresses).heedAllowed(write), keepFindable(app, write)]);
  },
  start(app) {
    app.after('who was erased since a backup', 0, () => rememberErases(app));
    app.after('what is left of people whom colleagues erased', minute, () => settleLeft(app));
    app.every('people added again after an erase', 10 * minute, () => app.use(erasedAddresses).check());
    app.after('the retention sweep', 5 * minute, () => app.use(retention).sweep());
    app.every('the retention sweep', 6 * 60 * minute, () => app.use(retention).sweep());
  },
};
