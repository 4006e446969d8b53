import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { ownName } from '#core/shared/self.ts';
import { ai } from '#ai/models/server/door.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { workZoneHelpers } from '#zones/hub/server/door.ts';
import * as routes from '../../shared/written.ts';
import { demoPlanTexts } from './demo-plan.ts';
import { overviews, websiteFor } from './overview.ts';
import type { NotWritten, Written } from './written.ts';

const about = { companyId: z.string().min(1, 'companyId required').max(80) };
const text = z.string();

function viewOf(app: App, texts: Written, companyId: string): routes.WrittenView {
  const { text: written = '', source = '', at = '', by = '' } = texts.get(companyId) ?? {};
  const company = app.store.get('company', companyId);
  const account = company ? displayName('company', company).slice(0, 160) : '';
  return { ok: true, companyId, account, text: written, source, at, by, aiReady: app.use(ai)._aiReady() };
}

function overviewOf(app: App, companyId: string): routes.OverviewView {
  return {
    ...viewOf(app, app.use(overviews), companyId),
    site: websiteFor(app, companyId).replace(/^https?:\/\//, ''),
    canSearch: ['anthropic', 'openai'].includes(app.loadConfig().aiProvider ?? ''),
  };
}

/** Until a plan is written, the page shows what the records can say. */
async function planOf(app: App, companyId: string): Promise<routes.WrittenView> {
  const view = viewOf(app, app.use(demoPlanTexts), companyId);
  return view.text ? view : { ...view, text: String((await app.use(workZoneHelpers).facts(companyId)).draft ?? '') };
}

function refused({ error, noAi, noSite, busy }: NotWritten): Reply {
  return refuse(noAi || noSite ? 400 : busy ? 409 : 502, error);
}

export const answerWritten: Answered[] = [
  answer(routes.companyOverview, about, ({ companyId }, app) => overviewOf(app, companyId)),
  answer(routes.saveOverview, { ...about, text }, async (sent, app) => {
    await app.use(overviews).save(sent.companyId, sent.text, ownName(app.loadConfig()));
    return overviewOf(app, sent.companyId);
  }),
  answer(routes.clearOverview, about, async ({ companyId }, app) => {
    await app.use(overviews).clear(companyId);
    return overviewOf(app, companyId);
  }),
  answer(routes.writeOverview, about, async ({ companyId }, app) => {
    const written = await app.use(overviews).write(companyId, { force: true });
    return written.ok ? overviewOf(app, companyId) : refused(written);
  }),
  answer(routes.demoPlan, about, ({ companyId }, app) => planOf(app, companyId)),
  answer(routes.saveDemoPlan, { ...about, text }, async (sent, app) => {
    await app.use(demoPlanTexts).save(sent.companyId, sent.text, ownName(app.loadConfig()));
    return planOf(app, sent.companyId);
  }),
  answer(routes.writeDemoPlan, about, async ({ companyId }, app) => {
    const written = await app.use(demoPlanTexts).write(companyId, { force: true });
    return written.ok ? planOf(app, companyId) : refused(written);
  }),
];
