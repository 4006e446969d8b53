import { provide, type ServerFeature } from '#core/server/feature.ts';
import { fieldsOf } from '#book/records/shared/columns.ts';
import { answerActivity } from './activity/answer-activity.ts';
import { answerAnalysis } from './analysis/index.ts';
import { dealAnalyses, makeDealAnalyses } from './analysis/pipeline.ts';
import { trackedSends } from './analysis/sends.ts';
import { answerBrandKits } from './answer-brand-kits.ts';
import { answerDataReports } from './data/answer-data.ts';
import { dropOldPages } from './data/shared-pages.ts';
import { measures, reports as reportsService, sendOutcomes } from './door.ts';
import { _dataReportRun } from './reports/data-report.ts';
import { measured, measureAll } from './reports/measures.ts';
import { _rptSchema } from './reports/schema.ts';
import { answerSpecs, followFieldNames } from './described/answer-described.ts';

export const reports: ServerFeature = {
  services: [
    provide(reportsService, (app) => ({ _rptSchema: () => _rptSchema(app), _dataReportRun: (spec) => _dataReportRun(app, spec) })),
    provide(measures, (app) => {
      const of = (type: string): readonly string[] => fieldsOf(measured, type) ?? [];
      return { of, all: (type, fields = of(type)) => measureAll(app, type, fields) };
    }),
    provide(dealAnalyses, makeDealAnalyses),
    provide(sendOutcomes, (app) => () => trackedSends(app)),
  ],
  routes: [...answerBrandKits, ...answerAnalysis, ...answerDataReports, ...answerActivity, ...answerSpecs],
  onFieldsRenamed: (type, names, app) => followFieldNames(app, type, names),
  start(app) {
    app.every('reports that were shared a day ago', 3_600_000, () => dropOldPages(app));
  },
};
