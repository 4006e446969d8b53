import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import {
  changeMilestone,
  isClosed,
  isOpen,
  milestonesOf,
  milestoneStates,
  type MilestoneStatus,
  type Transaction,
} from '../shared/transaction.ts';

const shape = { id: z.string(), key: z.string(), date: z.iso.date().optional(), status: z.enum(milestoneStates).optional() };

/** A home whose closing took place is sold, and is not where that was a slip. */
function saleAfter(transaction: Transaction, closing: MilestoneStatus): Partial<Transaction> {
  if (closing === 'done') return isOpen(transaction) ? { transactionStatus: 'Closed' } : {};
  return isClosed(transaction) ? { transactionStatus: 'Under contract' } : {};
}

export const answerMilestone: Answered = answer(changeMilestone, shape, async ({ id, key, date, status }, { store }) => {
  const transaction = store.get('transaction', id);
  if (!transaction) return refuse(404, 'That transaction is not on file any more.');
  const milestone = milestonesOf(transaction).find((one) => one.key === key);
  if (!milestone) return refuse(400, 'A transaction has no such milestone.');
  await store.patch('transaction', id, {
    ...(date && { [milestone.field]: date }),
    ...(status !== undefined && { milestoneStatus: { ...transaction.milestoneStatus, [milestone.key]: status } }),
    ...(status !== undefined && milestone.key === 'closing' && saleAfter(transaction, status)),
  });
  return { ok: true };
});
