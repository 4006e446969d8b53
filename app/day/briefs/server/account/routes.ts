import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import {
  _briefFactKey,
  accountBrief,
  allowFact,
  briefIdOf,
  factLists,
  factText,
  pruneBrief,
  type AccountBrief,
} from '../../shared/account-brief.ts';

const noBrief = 'This record has no brief.';
const about = { companyId: z.string().min(1) };

/** The brief's lists without the facts that have one of these keys. */
export function without(brief: AccountBrief, keys: ReadonlySet<string>): Partial<AccountBrief> {
  const kept = factLists.flatMap((list) => {
    const facts = brief[list];
    return facts ? [[list, facts.filter((fact) => !keys.has(_briefFactKey(factText(fact))))]] : [];
  });
  return Object.fromEntries(kept);
}

export const answerAccountBrief: Answered[] = [
  answer(accountBrief, about, ({ companyId }, { store }) => ({ ok: true, brief: store.get('account_brief', briefIdOf(companyId)) })),
  answer(pruneBrief, { ...about, fact: z.string().min(1) }, async ({ companyId, fact }, { store }) => {
    const brief = store.get('account_brief', briefIdOf(companyId));
    if (!brief) return refuse(404, noBrief);
    const suppressed = [...new Set([...(brief.suppressed ?? []), fact])];
    await store.patch('account_brief', brief.id, { ...without(brief, new Set([_briefFactKey(fact)])), suppressed });
    return { ok: true };
  }),
  answer(allowFact, { ...about, fact: z.string().min(1) }, async ({ companyId, fact }, { store }) => {
    const brief = store.get('account_brief', briefIdOf(companyId));
    if (!brief) return refuse(404, noBrief);
    const key = _briefFactKey(fact);
    await store.patch('account_brief', brief.id, { suppressed: (brief.suppressed ?? []).filter((one) => _briefFactKey(one) !== key) });
    return { ok: true };
  }),
];
