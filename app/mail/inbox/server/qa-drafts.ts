import { createHash } from 'node:crypto';
import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { readQaDraft, saveQaDraft } from '../shared/qa.ts';

/** One draft for each mail. A key may be a subject, so it is hashed. */
const idOf = (key: string): string => `Qa-${createHash('sha256').update(key).digest('hex').slice(0, 24)}`;
const key = z.string().min(1).max(1000);
const text = z.string().max(20_000);
const cats = z.array(z.object({ cat: text, items: z.array(z.object({ q: text, a: text })).max(1000) })).max(500);

export const qaRoutes: Answered[] = [
  answer(readQaDraft, { key }, ({ key: wanted }, { store }) => {
    const draft = store.get('qa_draft', idOf(wanted));
    return { ok: true, ...(draft && { draft: { cats: draft.cats } }) };
  }),
  answer(saveQaDraft, { key, companyId: z.string(), subject: text, cats }, async (sent, { store }) => {
    await store.put('qa_draft', { id: idOf(sent.key), ...sent });
    return { ok: true };
  }),
];
