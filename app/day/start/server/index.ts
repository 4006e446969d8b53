import type { ServerFeature } from '#core/server/feature.ts';
import { answerAsk } from './ask.ts';
import { dayRoutes } from './day.ts';
import { answerNeeds } from './needs.ts';
import { quitRoutes } from './quit-app.ts';
import { answerSignals } from './signals.ts';
import { answerTasksDue } from './tasks-due.ts';

export const start: ServerFeature = { routes: [answerAsk, answerNeeds, answerTasksDue, ...dayRoutes, answerSignals, ...quitRoutes] };
