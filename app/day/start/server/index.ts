import type { ServerFeature } from '#core/server/feature.ts';
import { quitRoutes } from './quit-app.ts';
import { answerSignals } from './signals.ts';
import { answerTasksDue } from './tasks-due.ts';

export const start: ServerFeature = { routes: [answerTasksDue, answerSignals, ...quitRoutes] };
