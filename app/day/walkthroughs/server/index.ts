import type { ServerFeature } from '#core/server/feature.ts';
import { accountsService, answerMapAccounts } from './accounts.ts';
import { answerBackupNow } from './backup-now.ts';
import { weekRoutes } from './close-week.ts';
import { findExecsRoutes } from './find-execs.ts';
import { makeListRoutes } from './make-list.ts';
import { meetingPrepRoutes } from './meeting-prep.ts';
import { recipeRoutes } from './recipes/index.ts';
import { rulesPreviewRoutes } from './rules-preview.ts';
import { answerSetupState } from './setup-state.ts';
import { targetListRoutes } from './target-list/index.ts';
import { targetRoutes } from './targets.ts';

export const walkthroughs: ServerFeature = {
  services: [accountsService],
  routes: [
    ...targetRoutes,
    answerBackupNow,
    answerSetupState,
    answerMapAccounts,
    ...recipeRoutes,
    ...rulesPreviewRoutes,
    ...weekRoutes,
    ...meetingPrepRoutes,
    ...findExecsRoutes,
    ...makeListRoutes,
    ...targetListRoutes,
  ],
};
