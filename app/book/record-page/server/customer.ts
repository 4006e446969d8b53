import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { customers } from '#mail/filing/server/door.ts';
import { customerStatus, overrideCustomer } from '../shared/customer.ts';

const gone = 'This company is not there any more.';

export const answerCustomer: Answered[] = [
  answer(customerStatus, { companyId: z.string() }, async ({ companyId }, { store, use }) => {
    const company = store.get('company', companyId);
    return company ? { ok: true, ...(await use(customers).statusOf(company)) } : refuse(404, gone);
  }),
  answer(
    overrideCustomer,
    { companyId: z.string(), override: z.enum(['on', 'off', '']) },
    async ({ companyId, override }, { store, use }) => {
      if (!(await store.patch('company', companyId, { customerOverride: override }))) return refuse(404, gone);
      await use(customers)._customerBucketSync(companyId);
      return { ok: true };
    },
  ),
];
