import type { ServerFeature } from '#core/server/feature.ts';
import { answerBackupNow } from './backup-now.ts';
import { targetRoutes } from './targets.ts';

export const walkthroughs: ServerFeature = { routes: [...targetRoutes, answerBackupNow] };
