import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { readImportProgress } from '../shared/import-progress.ts';
import { makeRowCompanies } from './accounts/company-for-row.ts';
import { hubspotClient, importLog, importProgress, listAccounts, recordImports } from './door.ts';
import { answerAccounts } from './accounts/answer-accounts.ts';
import { answerHubspot, hubspotImporting } from './hubspot/answer-hubspot.ts';
import { makeHubspotClient } from './hubspot/client.ts';
import { answerImportLog, makeImportLog } from './import-log.ts';
import { makeImportProgress } from './import-progress.ts';
import { forgetMergedIds, noteMergedIds } from './merged-ids.ts';
import { answerPipeline, pipelineJob } from './pipeline-crm/answer-pipeline.ts';
import { makePipelineJob } from './pipeline-crm/job.ts';
import { answerRun, workerRuns } from './run/answer-run.ts';
import { makeRuns } from './run/runs.ts';
import { answerImportList } from './upload/import-list.ts';
import { takeRows } from './upload/take-rows.ts';
import { answerUpload } from './upload/answer-upload.ts';
import { answerMac, rebuildStubs } from './mac/answer-mac.ts';
import { removeStubs, stubRoot } from './mac/spotlight.ts';
import { answerSalesforce, salesforcePulling } from './salesforce/pull.ts';
import { answerSheets } from './sheets/observe.ts';

export const imports: ServerFeature = {
  services: [
    provide(importProgress, makeImportProgress),
    provide(importLog, makeImportLog),
    provide(recordImports, (app) => ({ take: (given) => takeRows(app, given) })),
    provide(hubspotClient, makeHubspotClient),
    provide(hubspotImporting, () => ({ isUnderWay: false })),
    provide(salesforcePulling, () => ({ isUnderWay: false })),
    provide(workerRuns, makeRuns),
    provide(pipelineJob, makePipelineJob),
    provide(listAccounts, (app) => ({ forRows: (settings) => makeRowCompanies(app, settings) })),
  ],
  routes: [
    answer(readImportProgress, {}, (_sent, app) => app.use(importProgress).importProgress()),
    ...answerImportLog,
    ...answerUpload,
    answerImportList,
    ...answerAccounts,
    ...answerSheets,
    ...answerMac,
    ...answerRun,
    ...answerHubspot,
    ...answerPipeline,
    ...answerSalesforce,
  ],
  tables: {
    unaudited: ['import_log', 'sheet_offer'],
    indexed: { company: ['sfId'], partner: ['sfId'], contact: ['sfId'], opportunity: ['sfId'] },
  },
  onWrite: noteMergedIds,
  fetchAnew: (app) => app.saveConfig({ sfLastPull: undefined }),
  wiping: {
    async after(app, tables) {
      await forgetMergedIds(app.store, tables);
      if (tables.includes('company')) await app.saveConfig({ sfLastPull: undefined });
      if (tables.some((table) => /^(company|partner|contact)$/.test(table))) await rebuildStubs(app);
    },
  },
  erase: (app) => removeStubs(stubRoot(app)),
  config: {
    secrets: [
      'hubspotToken',
      'sfClientSecret',
      'pipelineCrmToken',
      'pipelineCrmAppKey',
      'apolloApiKey',
      'censusApiKey',
      'exportFirebaseAuth',
    ],
    withheld: ['sfOAuth', 'dynOAuth'],
  },
};
