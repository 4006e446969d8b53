import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { orRefusal } from '#core/server/or-refusal.ts';
import type { Reply } from '#core/server/reply.ts';
import { isTableName, type TableName } from '#core/shared/records.ts';
import type { Method } from '#core/shared/route.ts';
import { addCompetitor, attachToCompetitor, competitorSetup, competitorSources, readCompetitorPage } from '../../shared/setup.ts';
import { add, attach, overview, readPage, sources } from './setup.ts';

export const which: { type: z.ZodType<TableName>; id: z.ZodType<string> } = {
  type: z.custom<TableName>((type) => typeof type === 'string' && isTableName(type)),
  id: z.string().min(1),
};

function answered<Answer extends object>(
  { log }: App,
  { method, path }: { method: Method; path: string },
  work: () => Promise<Answer>,
): Promise<(Answer & { ok: true }) | Reply> {
  return orRefusal(
    async () => ({ ok: true as const, ...(await work()) }),
    (sentence) => log(`[competitors] ${method} ${path}: ${sentence}`),
  );
}
const text = z.string().optional();

export const answerSetup: Answered[] = [
  answer(competitorSetup, {}, (_, app) => answered(app, competitorSetup, () => overview(app))),
  answer(addCompetitor, { name: z.string(), type: text, website: text }, (sent, app) => answered(app, addCompetitor, () => add(app, sent))),
  answer(competitorSources, which, ({ type, id }, app) => answered(app, competitorSources, () => sources(app, type, id))),
  answer(readCompetitorPage, { ...which, url: z.string() }, ({ type, id, url }, app) =>
    answered(app, readCompetitorPage, () => readPage(app, type, id, url)),
  ),
  answer(attachToCompetitor, { ...which, docIds: z.array(z.string()) }, ({ type, id, docIds }, app) =>
    answered(app, attachToCompetitor, async () => ({ attached: await attach(app, type, id, docIds) })),
  ),
];
