import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { notes } from '#book/notes/server/door.ts';
import { apolloCompany, type Filled } from '../../shared/enrich.ts';
import { makeApollo } from './apollo.ts';
import { filledLine, fillEmpty } from './fill-empty.ts';

export const gone = 'This company is not on file any more.';

function noteOf(name: string, filled: Filled): string {
  const lines = Object.entries(filled).map(([field, value]) => filledLine(field, value));
  return [`Enriched from Apollo (${name})`, ...(lines.length ? lines : ['Nothing was missing here.'])].join('\n');
}

export const answerApollo: Answered = answer(apolloCompany, { companyId: z.string() }, async ({ companyId }, app) => {
  const company = app.store.get('company', companyId);
  if (!company) return refuse(404, gone);
  const match = await makeApollo(app).enrichCompany(company);
  if (!match.ok) return match;
  if (!match.matched) return { ok: true, matched: false, filled: {} };
  const { fields, orgName: name } = match;
  const filled = await fillEmpty(app, companyId, fields);
  if (!filled) return refuse(404, gone);
  await app.use(notes).addNoteToEntity('company', companyId, { title: 'Enriched from Apollo', text: noteOf(name, filled), system: true });
  return { ok: true, matched: true, filled, org: { name } };
});
