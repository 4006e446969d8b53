import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { accountBrief } from '../shared/account-brief.ts';

export const answerAccountBrief: Answered = answer(accountBrief, { companyId: z.string() }, ({ companyId }, { store }) => ({
  ok: true,
  brief: store.get('account_brief', companyId),
}));
