import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { setSide } from '../shared/side.ts';

export const life: ServerFeature = {
  routes: [
    answer(setSide, { companyId: z.string(), space: z.enum(['work', 'life', 'both', '']) }, async ({ companyId, space }, { store }) => {
      const saved = await store.patch('company', companyId, { space });
      return saved ? { ok: true } : refuse(404, 'This company is not on file any more.');
    }),
  ],
};
