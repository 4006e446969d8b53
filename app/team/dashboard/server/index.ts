import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, service, type Answered, type ServerFeature, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { pdfPrinter } from '#book/documents/server/door.ts';
import { teammates } from '#team/sync/server/door.ts';
import { nameAmong } from '#team/sync/shared/people.ts';
import { teamStats } from '#team/usage/server/door.ts';
import { _tsRosterMatch } from '../shared/reps.ts';
import { fiscalYearStart } from '../shared/config.ts';
import * as routes from '../shared/routes.ts';
import * as door from './door.ts';
import { callsSince } from './gather/calls.ts';
import { activityAnswer, makeNumbers, managerAnswer } from './numbers.ts';
import { apply, draft, forecastAnswer, keepTargets, qbrAnswer, qbrPage } from './pipeline.ts';
import { makeReadsParts, pastReads, readView } from './reads.ts';
import { _tsFiscalStart, _tsRoster, othersOnTeam, ownersTest, ownNames } from './roster.ts';
import { ownScorecard, pushTeamStats } from './scorecard.ts';

const numbers: Service<ReturnType<typeof makeNumbers>> = service('the numbers of the team');

const text = z.string().max(500).optional();
const range = { range: text, days: z.coerce.number().optional(), from: text, to: text };
const view = { ...range, rep: text, metric: text };
/** The forecast and the review look at the deals that are open now. */
const lately = { range: 'ninety' };

/** What a colleague goes by on the dashboard until they are on the roster; empty for anybody else. */
async function colleagueAt({ use }: App, address: string): Promise<string> {
  const members = Object.values(await use(teammates).members()).filter(({ status }) => status !== 'inactive');
  const colleague = members.find(({ email }) => address && email?.toLowerCase() === address);
  return colleague ? nameAmong(members, colleague) : '';
}

/** People who may belong on the roster: colleagues, those who write in the journal, and owners of deals. */
async function suggested(app: App): Promise<routes.Suggested[]> {
  const roster = _tsRoster(app);
  const all = await app.use(teammates).members();
  const members = Object.values(all).filter(({ status }) => status !== 'inactive');
  const isOfUser = await ownersTest(app);
  const owners = new Set<string>();
  await eachInSteps(await app.store.findLiteSoon('opportunity', ['owner', 'syncedFromInstall', 'createdBy']), (deal) => {
    // A colleague whom a CRM calls something else stands there already.
    if (!(isOfUser(deal) && all[String(deal.syncedFromInstall)])) owners.add(String(deal.owner ?? '').trim());
  });
  const known = [
    ...members.map((member) => ({ name: nameAmong(members, member), email: member.email, from: 'Your organization' })),
    ...[...owners].filter(Boolean).map((name) => ({ name, email: '', from: 'Owns deals' })),
  ];
  const seen = new Set<string>();
  return known.filter(({ name, email }) => {
    const isNew = !seen.has(name.toLowerCase()) && !_tsRosterMatch(roster, email) && !_tsRosterMatch(roster, name);
    seen.add(name.toLowerCase());
    return isNew;
  });
}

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
    async ({ email = '', name = '', aliases, remove }, app) => {
      const { store } = app;
      if (remove) {
        await store.remove('team_member', remove);
        return { ok: true };
      }
      const [address, called] = [email.trim().toLowerCase(), name.trim()];
      if (!address && !called) return { ok: false, error: 'Enter an email address, or a name if you only have that.' };
      if (address && !z.email().safeParse(address).success) return { ok: false, error: `${address} is no email address.` };
      const roster = _tsRoster(app);
      const known = _tsRosterMatch(roster, address) ?? _tsRosterMatch(roster, called);
      if (known?.email && address && known.email !== address && !aliases)
        return {
          ok: false,
          error: `${known.name} is on the team already, as ${known.email}. Give somebody else of that name another one.`,
        };
      const isMore = known && ((address && !known.email) || (called && !known.name));
      if (known && !isMore && !aliases) return { ok: false, error: `${known.name || known.email} is on the team already.` };
      const colleague = await colleagueAt(app, address);
      const own = called || known?.name || colleague;
      // Deals and targets may still name them as they were called before.
      const others = [...(known?.aliases ?? []), ...(aliases ?? []), known?.name ?? '', colleague].map((alias) => alias.trim());
      await store.put('team_member', {
        ...known,
        id: known?.id ?? newId('Member-'),
        name: own,
        email: address || (known?.email ?? ''),
        aliases: [...new Set(others)].filter((alias) => alias && alias !== own),
      });
      return { ok: true };
    },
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
