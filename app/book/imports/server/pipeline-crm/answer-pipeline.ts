import { z } from 'zod';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { pipelineImport, pipelineSave, pipelineStatus, pipelineTest } from '../../shared/pipeline-crm.ts';
import { quickTest } from './client.ts';
import type { PipelineJob } from './job.ts';

export const pipelineJob: Service<PipelineJob> = service('import from Pipeline CRM');

const flag = z.boolean().optional();
const key = z.string().trim().optional();
const noToken = 'Save your Pipeline CRM token first.';

export const answerPipeline: Answered[] = [
  answer(pipelineSave, { token: key, appKey: key }, async ({ token, appKey }, { saveConfig }) => {
    await saveConfig({ ...(token && { pipelineCrmToken: token }), ...(appKey && { pipelineCrmAppKey: appKey }) });
    return { ok: true };
  }),
  answer(pipelineTest, {}, async (_, { use }) => {
    if (!use(pipelineJob).status().connected) return refuse(200, noToken);
    const tested = await quickTest(use(pipelineJob).client());
    return tested.ok ? tested : refuse(200, tested.error);
  }),
  answer(pipelineStatus, {}, (_, { use }) => use(pipelineJob).status()),
  answer(
    pipelineImport,
    { what: z.object({ companies: flag, people: flag, deals: flag, notes: flag }).optional(), dryRun: flag, accountId: key },
    ({ what = {}, dryRun = false, accountId }, { use, store }) => {
      const company = accountId ? store.get(tableName('company'), accountId) : null;
      const companyPid = company && firstText(company, 'pipelineCrmId');
      if (!use(pipelineJob).status().connected) return refuse(200, noToken);
      if (accountId && !companyPid) return refuse(200, 'This company did not come from Pipeline CRM.');
      const one =
        company && companyPid ? { companyPid, account: { id: company.id, name: firstText(company, 'companyName', 'name') } } : { what };
      return use(pipelineJob).start({ ...one, dryRun }) ? { ok: true } : refuse(200, 'An import from Pipeline CRM is running already.');
    },
  ),
];
