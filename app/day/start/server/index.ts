import { provide, type ServerFeature } from '#core/server/feature.ts';
import { agendaService } from './agenda.ts';
import { answerFuzzy, nearNames, nearNamesService } from './ask/fuzzy.ts';
import { answerAsk } from './ask/index.ts';
import { blockRoutes } from './blocks.ts';
import { dayRoutes } from './day.ts';
import { setupWork } from './door.ts';
import { answerClear, tidyBounces } from './needs/bounces.ts';
import { answerNeeds } from './needs/rows.ts';
import { setupDone } from './needs/setup.ts';
import { quitRoutes } from './quit-app.ts';
import { answerFields } from './records/fields.ts';
import { answerList } from './records/list.ts';
import { answerListings } from './records/listings.ts';
import { answerSummary } from './records/summary.ts';
import { answerSignals, mailCounts } from './signals.ts';
import { dueService, taskRoutes } from './tasks-due.ts';

export const start: ServerFeature = {
  services: [agendaService, dueService, nearNamesService, mailCounts, provide(setupWork, (app) => () => setupDone(app))],
  routes: [
    answerAsk,
    answerFuzzy,
    answerNeeds,
    answerClear,
    ...taskRoutes,
    ...dayRoutes,
    answerList,
    ...answerListings,
    ...answerFields,
    answerSummary,
    ...blockRoutes,
    answerSignals,
    ...quitRoutes,
  ],
  onWrite: (write, app) => app.use(nearNames).watch.noteWrite(write),
  start(app) {
    app.after('follow-ups of bounced mail', 35_000, async () => {
      const closed = await tidyBounces(app);
      if (closed) app.log(`[start] ${closed} follow-up(s) of bounced mail were covered by others`);
    });
  },
};
