import { z } from 'zod';
import { answer, provide, service, type Answered, type ServerFeature, type Service } from '#core/server/feature.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { pdfPrinter } from '#book/documents/server/door.ts';
import { teamStats } from '#team/usage/server/door.ts';
import { fiscalYearStart } from '../shared/config.ts';
import * as routes from '../shared/routes.ts';
import * as door from './door.ts';
import { callsSince } from './gather/calls.ts';
import { activityAnswer, makeNumbers, managerAnswer } from './numbers.ts';
import { apply, draft, forecastAnswer, keepTargets, qbrAnswer, qbrPage } from './pipeline.ts';
import { makeReadsParts, pastReads, readView } from './reads.ts';
import { _tsFiscalStart, _tsRoster, _tsWeights, othersOnTeam, ownNames } from './roster.ts';
import { rosterChanged, suggested } from './roster-changes.ts';
import { ownScorecard, pushTeamStats } from './scorecard.ts';

const numbers: Service<ReturnType<typeof makeNumbers>> = service('the numbers of the team');

const text = z.string().max(500).optional();
const range = { range: text, days: z.coerce.number().optional(), from: text, to: text };
const view = { ...range, rep: text, metric: text };
/** The forecast and the review look at the deals that are open now. */
const lately = { range: 'ninety' };

const qbrRow = z.object({
  ...Object.fromEntries(
    ['oppId', 'companyId', 'company', 'name', 'rep', 'stage', 'closeDate', 'nextSteps', 'risks', 'champion', 'decisionProcess'].map(
      (key) => [key, z.string()],
    ),
  ),
  amount: z.number(),
}) as unknown as z.ZodType<routes.QbrRow>;
const qbrSummary = z.object({
  deals: z.number(),
  amount: z.number(),
  weighted: z.number(),
  blank: z.number(),
  elsewhere: z.number().optional(),
});

const answers: Answered[] = [
  answer(routes.managerNumbers, range, async (asked, app) => managerAnswer(app, await app.use(numbers)(asked))),
  answer(routes.teamActivity, view, async (asked, app) => activityAnswer(await app.use(numbers)(asked), asked)),
  // A manager's live page shows what it says.
  answer(routes.aiSummary, view, async (asked, app) => readView(app, await app.use(numbers)(asked, true), asked)),
  answer(routes.aiReads, { ...view, id: text }, ({ id, ...asked }, app) => {
    if (!id) return { ok: true, reads: pastReads(app, asked) };
    const read = app.store.get('ai_read', id);
    return read ? { ok: true, read } : { ok: false, error: 'Not found' };
  }),

  answer(routes.readRoster, {}, async (_, app) => ({ ok: true, members: _tsRoster(app), suggested: await suggested(app) })),
  answer(
    routes.changeRoster,
    { email: text, name: text, aliases: z.array(z.string()).optional(), source: text, remove: text },
    (change, app) => rosterChanged(app, change),
  ),

  answer(fiscalYearStart, {}, (_, app) => ({ ok: true, ..._tsFiscalStart(app) })),
  answer(routes.forecast, {}, async (_, app) => forecastAnswer(app, await app.use(numbers)(lately))),
  answer(
    routes.saveTargets,
    {
      fy: z.number().int().optional(),
      startMonth: z.number().int().min(1).max(12).optional(),
      targets: z.record(z.string(), z.array(z.string()).max(4)),
      weights: z.record(z.string(), z.number()),
      metric: text,
    },
    (sent, app) => keepTargets(app, sent),
  ),
  answer(routes.qbr, { rep: text }, async ({ rep = '' }, app) => qbrAnswer(app, await app.use(numbers)(lately), rep)),
  answer(routes.draftQbr, { oppId: z.string() }, ({ oppId }, app) => draft(app, oppId)),
  answer(routes.applyQbr, { oppId: z.string(), fields: z.record(z.string(), z.string().max(5000)) }, ({ oppId, fields }, app) =>
    apply(app, oppId, fields),
  ),
  answer(
    routes.printQbr,
    { rows: z.array(qbrRow).max(2000), summary: qbrSummary, rep: z.string() },
    async ({ rows, summary, rep }, app) => {
      try {
        const pdf = await app.use(pdfPrinter).htmlToPdfBuffer(qbrPage(rows, summary, rep, app.now()));
        return new Reply(200, { 'content-type': 'application/pdf' }, pdf);
      } catch (error) {
        return refuse(500, error instanceof Error ? error.message : String(error));
      }
    },
  ),
];

export const teamDashboard: ServerFeature = {
  services: [
    provide(numbers, makeNumbers),
    provide(door._tsFiscalStart, (app) => () => _tsFiscalStart(app)),
    provide(door.stageWeights, (app) => () => _tsWeights(app)),
    provide(door.ownNames, (app) => () => ownNames(app)),
    provide(door.othersOnTeam, (app) => () => othersOnTeam(app)),
    provide(door.callsMade, (app) => (since) => callsSince(app, since)),
    provide(door.readsParts, makeReadsParts),
    provide(door.computeScorecard, (app) => () => ownScorecard(app)),
    provide(teamStats, (app) => ({ pushTeamStats: () => pushTeamStats(app) })),
  ],
  routes: answers,
  tables: { quiet: ['ai_read'] },
  // What they did under the old address stays theirs.
  async addressMoved({ from, to }, { store }) {
    for (const { id, email, aliases = [] } of store.getAll('team_member'))
      if (email.toLowerCase() === from) await store.patch('team_member', id, { email: to, aliases: [...aliases, from] });
  },
};
