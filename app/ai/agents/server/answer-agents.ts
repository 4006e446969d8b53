import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { customTypes } from '#book/records/server/door.ts';
import { KINDS } from '../shared/kinds.ts';
import { accountSummary, agentStatus, heartbeat, runAgents, runOnAccount, workDone } from '../shared/runs.ts';
import { ranges, saveAgentSettings } from '../shared/settings.ts';
import { accountScope, summary } from './account.ts';
import { proposals } from './door.ts';
import { saveSettings, scheduler, settings } from './scheduler.ts';
import { rollup } from './worth.ts';

const within = ([least, most]: readonly [number, number]) => z.int().min(least).max(most).optional();
const aRecord = { type: z.string(), id: z.string() };
const patch = {
  enabled: z.boolean().optional(),
  hour: within(ranges.hour),
  idleMin: within(ranges.idleMin),
  budget: within(ranges.budget),
  mask: z.boolean().optional(),
  policies: z.record(z.string(), z.string()).optional(),
};

/** What agents may propose on this install: whoever sells no homes has no quiet buyers. */
function kindsHere(app: App): typeof KINDS {
  const types = app.use(customTypes).all();
  return Object.fromEntries(Object.entries(KINDS).filter(([, { about }]) => !about || about.some((type) => types.has(type))));
}

export const answerAgents: Answered[] = [
  answer(agentStatus, {}, async (_, app) => {
    const [clock, chosen, queue] = [app.use(scheduler), settings(app), app.use(proposals)];
    const [pending, unsent] = [await queue.pending(), await queue.unsent()];
    const runs = await app.store.findLiteSoon('qvl_run', ['startedAt']);
    const newest = runs.reduce((last, run) => (String(run.startedAt) > String(last.startedAt) ? run : last), runs[0] ?? { id: '' });
    return {
      ok: true,
      settings: chosen,
      dry: !chosen.enabled,
      running: clock.running() !== null,
      pending: pending.length + unsent.length,
      byKind: Object.fromEntries([...Map.groupBy(pending, ({ kind }) => kind)].map(([kind, all]) => [kind, all.length])),
      last: app.store.get('qvl_run', newest.id),
      idleMin: Math.round(clock.idleMs() / 60_000),
      kinds: kindsHere(app),
    };
  }),
  answer(saveAgentSettings, patch, async (sent, app) => ({ ok: true, settings: await saveSettings(app, sent) })),
  answer(heartbeat, {}, (_, app) => {
    app.use(scheduler).beat();
    return { ok: true };
  }),
  answer(runAgents, {}, async (_, app) => ({ ok: true, qvl: await app.use(scheduler).run('manual') })),
  answer(runOnAccount, { ...aRecord, why: z.string().optional() }, async ({ type, id, why }, app) => ({
    ok: true,
    qvl: await app.use(scheduler).run('account', await accountScope(app, type, id), why),
  })),
  answer(accountSummary, aRecord, async ({ type, id }, app) => ({
    ...(await summary(app, await accountScope(app, type, id))),
    dry: !settings(app).enabled,
    running: app.use(scheduler).running(),
  })),
  answer(workDone, { days: z.coerce.number().min(0).max(3660).optional() }, ({ days }, app) => rollup(app, days || 7)),
];
