import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { companyLink } from '../shared/link.ts';
import { companies } from './door.ts';

/** Puts one company above another; never one above itself, by whatever number of levels. */
export const answerCompanyLink: Answered = answer(
  companyLink,
  { action: z.enum(['setParent', 'addChild']), companyId: z.string(), otherId: z.string() },
  async ({ action, companyId, otherId }, { store, use }) => {
    const { _hierFind, isDescendant } = use(companies);
    if (action === 'setParent' && !otherId) {
      const stored = await store.patch('company', companyId, { parentCompanyId: '' });
      return stored ? { ok: true } : { ok: false, error: 'That company is not on file.' };
    }
    const [child, parent] = (action === 'setParent' ? [companyId, otherId] : [otherId, companyId]).map(_hierFind);
    if (!child || !parent) return { ok: false, error: 'That company is not on file.' };
    if (isDescendant(parent.id, child.id)) return { ok: false, error: 'A company can’t stand above itself.' };
    await store.patch('company', child.id, { parentCompanyId: parent.id });
    return { ok: true };
  },
);
