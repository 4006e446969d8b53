import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { refuseUnread } from '#core/server/unread-text.ts';
import { fieldFormats, heirs } from '#book/records/server/door.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { companyCore, companyFamily, type Kin } from '../shared/company-core.ts';
import { companies } from './door.ts';

const fields = z.record(z.string(), z.unknown());

export const answerCompanyCore: Answered = answer(
  companyCore,
  { id: z.string(), fields, extraFields: z.record(z.string(), z.string()).optional(), before: z.record(z.string(), z.string()).optional() },
  async ({ id, fields: core, extraFields, before }, { store, use }) => {
    // The form may have stood open while the company was merged with another.
    const stored = store.get('company', id) ?? store.get('company', use(heirs)(id));
    const unread = stored && refuseUnread(stored, { ...extraFields, ...core }, before);
    if (unread) return unread;
    const read = use(fieldFormats).readTyped('company', { ...extraFields, ...core }, stored);
    if (typeof read === 'string') return refuse(400, read);
    const record = stored && (await store.patch('company', stored.id, { ...read, id: stored.id }));
    return record ? { ok: true, record } : refuse(404, 'This company is not on file any more.');
  },
);

export const answerCompanyFamily: Answered = answer(companyFamily, { id: z.string() }, async ({ id }, { store, use }) => {
  const kin = (company: { id: string } & Record<string, unknown>): Kin => ({ id: company.id, name: displayName('company', company) });
  const { _hierFind } = use(companies);
  const parent = _hierFind(_hierFind(id)?.parentCompanyId ?? '');
  const divisions = await store.find('company', { parentCompanyId: id });
  return {
    ok: true,
    ...(parent && { parent: kin({ ...parent }) }),
    divisions: divisions.map((one) => kin({ ...one })).toSorted((a, b) => a.name.localeCompare(b.name)),
  };
});
