import type { ServerFeature } from '#core/server/feature.ts';
import { answerDeepDiveList } from './dd-list.ts';
import { answerDescribe } from './describe.ts';
import { answerReports } from './report.ts';

export const deepDive: ServerFeature = {
  routes: [answerDeepDiveList, answerDescribe, ...answerReports],
  wiping: { along: { company: ['account_report'] } },
  tables: { indexed: { account_report: ['companyId'] }, heavy: { account_report: ['html'] } },
};
