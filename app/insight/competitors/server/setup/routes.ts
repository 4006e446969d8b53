import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName, type TableName } from '#core/shared/records.ts';
import type { Method } from '#core/shared/route.ts';
import { addCompetitor, attachToCompetitor, competitorSetup, competitorSources, readCompetitorPage } from '../../shared/setup.ts';
import { add, attach, overview, readPage, sources } from './setup.ts';

export const which: { type: z.ZodType<TableName>; id: z.ZodType<string> } = {
  type: z.custom<TableName>((type) => typeof type === 'string' && isTableName(type)),
  id: z.string().min(1),
};

/** Any failure goes back to the screen in its own words. */
async function inWords<Answer extends object>(
  { log }: App,
  { method, path }: { method: Method; path: string },
  work: Promise<Answer>,
): Promise<(Answer & { ok: true }) | Reply> {
  try {
    return { ok: true, ...(await work) };
  } catch (error) {
    log(`[competitors] ${method} ${path}: ${reasonOf(error)}`);
    return refuse(400, reasonOf(error));
  }
}
const text = z.string().optional();

export const answerSetup: Answered[] = [
  answer(competitorSetup, {}, (_, app) => inWords(app, competitorSetup, overview(app))),
  answer(addCompetitor, { name: z.string(), type: text, website: text }, (sent, app) => inWords(app, addCompetitor, add(app, sent))),
  answer(competitorSources, which, ({ type, id }, app) => inWords(app, competitorSources, sources(app, type, id))),
  answer(readCompetitorPage, { ...which, url: z.string() }, ({ type, id, url }, app) =>
    inWords(app, readCompetitorPage, readPage(app, type, id, url)),
  ),
  answer(attachToCompetitor, { ...which, docIds: z.array(z.string()) }, ({ type, id, docIds }, app) =>
    inWords(
      app,
      attachToCompetitor,
      attach(app, type, id, docIds).then((attached) => ({ attached })),
    ),
  ),
];
