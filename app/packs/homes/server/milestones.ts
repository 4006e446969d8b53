import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { changeMilestone, milestonesOf, milestoneStates } from '../shared/transaction.ts';

const shape = { id: z.string(), key: z.string(), date: z.iso.date().optional(), status: z.enum(milestoneStates).optional() };

export const answerMilestone: Answered = answer(changeMilestone, shape, async ({ id, key, date, status }, { store }) => {
  const transaction = store.get('transaction', id);
  if (!transaction) return refuse(404, 'That transaction is not on file any more.');
  const milestone = milestonesOf(transaction).find((one) => one.key === key);
  if (!milestone) return refuse(400, 'A transaction has no such milestone.');
  await store.patch('transaction', id, {
    ...(date && { [milestone.field]: date }),
    ...(status !== undefined && { milestoneStatus: { ...transaction.milestoneStatus, [milestone.key]: status } }),
  });
  return { ok: true };
});
