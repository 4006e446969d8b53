import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { Route } from '#core/shared/route.ts';
import { isFromOutside, keptFromOutside } from '#ai/mcp/server/door.ts';
import { needsClick } from '../shared/kinds.ts';
import { isProposal, type Outcome, type Proposal } from '../shared/proposal.ts';
import { actOnProposal, proposalQueue, type Act, type Acted, type BulkActed, type Verb } from '../shared/queue-routes.ts';
import { proposals } from './door.ts';
import { proposalOf } from './rows.ts';

const mostResolved = 60;

async function lastResolved({ store }: App): Promise<Proposal[]> {
  const settled: { id: string; at: string }[] = [];
  await eachInSteps(await store.findLiteSoon('automation_pending', ['ruleId', 'status', 'resolvedAt', 'updatedAt']), (row) => {
    if (row.ruleId === 'qvl' && row.status !== 'pending' && row.status !== 'noted')
      settled.push({ id: row.id, at: String(row.resolvedAt ?? row.updatedAt) });
  });
  const newest = (await sortInSteps(settled, (a, b) => b.at.localeCompare(a.at))).slice(0, mostResolved);
  return newest.map(({ id }) => store.get('automation_pending', id)).filter(isProposal);
}

/** An outside assistant acts on what changes the book; what reaches others waits for the user. */
async function act(app: App, id: string, verb: Verb): Promise<Acted> {
  const proposal = isFromOutside() && verb !== 'skip' && proposalOf(app, id);
  if (proposal && needsClick(proposal)) return { ok: false, error: 'Only the user approves this, from Waiting on you in zovira.' };
  return app.use(proposals).resolve(id, verb);
}

const anyAct: Route<Act, Outcome | BulkActed> = { method: actOnProposal.method, path: actOnProposal.path };

export const answerQueue: Answered[] = [
  answer(proposalQueue, {}, async (_, app) => {
    const isKept = await keptFromOutside(app);
    const shown = (some: readonly Proposal[]): Proposal[] => some.filter((one) => !isKept(one));
    const pending = shown(await app.use(proposals).pending());
    return { ok: true, pending, unsent: shown(await app.use(proposals).unsent()), resolved: shown(await lastResolved(app)) };
  }),
  answer(
    anyAct,
    { verb: z.enum(['approve', 'skip', 'edit', 'eml', 'bulk']), id: z.string().optional(), ids: z.array(z.string()).optional() },
    async ({ verb, id = '', ids = [] }, app) => {
      if (verb !== 'bulk') return act(app, id, verb);
      const results: BulkActed['results'] = [];
      for (const one of ids) {
        // Many mails take minutes, in which the user may decline one that is to come.
        const isSettled = !['pending', 'failed'].includes(proposalOf(app, one)?.status ?? 'pending');
        const acted = await act(app, one, 'approve');
        results.push(
          acted.ok
            ? { id: one, ok: true, handoff: acted.handoff === true, ...(acted.review && { review: acted.note }) }
            : { id: one, ...acted, handoff: false, ...(isSettled && { isSettled }) },
        );
      }
      return { ok: true, results };
    },
  ),
];
