import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { _briefFactKey, accountBrief, factText, pruneBrief, type AccountBrief, type Fact } from '../shared/account-brief.ts';

/** The brief without a fact, which is remembered as obsolete. */
function pruned({ priorities = [], signals = [], risks = [], suppressed = [] }: AccountBrief, text: string): Partial<AccountBrief> {
  const key = _briefFactKey(text);
  const others = (facts: Fact[]): Fact[] => facts.filter((fact) => _briefFactKey(factText(fact)) !== key);
  return {
    priorities: others(priorities),
    signals: others(signals),
    risks: others(risks),
    suppressed: [...new Set([...suppressed, text])],
  };
}

export const answerAccountBrief: Answered[] = [
  answer(accountBrief, { companyId: z.string() }, ({ companyId }, { store }) => ({
    ok: true,
    brief: store.get('account_brief', companyId),
  })),
  answer(pruneBrief, { companyId: z.string(), fact: z.string().min(1) }, async ({ companyId, fact }, { store }) => {
    const brief = store.get('account_brief', companyId);
    if (!brief) return refuse(404, 'This record has no brief.');
    await store.patch('account_brief', companyId, pruned(brief, fact));
    return { ok: true };
  }),
];
