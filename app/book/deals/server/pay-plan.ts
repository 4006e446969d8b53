import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { ai } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { longestPlan, readPayPlan } from '../shared/quota.ts';

const system = `You read a salesperson's compensation plan. Answer with one JSON object and nothing else:
{"quotaAmount": the sales target of one period as a number, "quotaPeriod": "month", "quarter" or "year", "commissionRate": per cent of what is sold, "commissionAccel": per cent of what is sold past the target, "notes": one sentence on what matters and these fields cannot hold}.
Leave out every field that the text does not give. Never guess a number.`;

/** A field that the model gave in another form counts as not given. */
const amount = z
  .unknown()
  .transform((given) => readAmount(typeof given === 'string' ? given.replace(/\s*%$/, '') : given))
  .pipe(z.number().nonnegative())
  .optional()
  .catch(undefined);
const payPlan = z.object({
  quotaAmount: amount,
  quotaPeriod: z.enum(['month', 'quarter', 'year']).optional().catch(undefined),
  commissionRate: amount,
  commissionAccel: amount,
  notes: z.string().optional().catch(undefined),
});

export const answerPayPlan: Answered = answer(readPayPlan, { text: z.string().trim().min(1) }, async ({ text }, app) => {
  const said = await app.use(ai)._aiGen({ task: 'extract', kind: 'json', system, prompt: text.slice(0, 2 * longestPlan), maxTokens: 300 });
  if (!said.ok) return { ok: false, error: said.error };
  const plan = answerObject(said.text);
  return plan ? { ok: true, plan: payPlan.parse(plan) } : { ok: false, error: 'The AI’s answer could not be read.' };
});
