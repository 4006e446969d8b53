import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { dealsRetrospective, deliverability, leadFunnel, pipelineAnalytics, sendAnalytics } from '../../shared/analysis.ts';
import { analyseSends } from './analytics.ts';
import { checkDeliverability } from './deliverability.ts';
import { followLeads } from './lead-funnel.ts';
import { dealAnalyses } from './pipeline.ts';

const days = (usual: number): z.ZodType<number> => z.coerce.number().int().min(1).max(3650).default(usual);

export const answerAnalysis: Answered[] = [
  answer(sendAnalytics, { days: days(365), seq: z.string().default('all'), acct: z.string().default('all') }, (scope, app) =>
    analyseSends(app, scope),
  ),
  answer(deliverability, { days: days(30) }, (sent, app) => checkDeliverability(app, sent.days ?? 30)),
  answer(pipelineAnalytics, { days: days(365) }, (sent, app) => app.use(dealAnalyses).pipeline(String(sent.days ?? 365))),
  answer(dealsRetrospective, { days: days(365) }, (sent, app) => app.use(dealAnalyses).reasons(String(sent.days ?? 365))),
  answer(leadFunnel, {}, (_, app) => followLeads(app)),
];
