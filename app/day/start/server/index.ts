import type { ServerFeature } from '#core/server/feature.ts';
import { answerTasksDue } from './tasks-due.ts';

export const start: ServerFeature = { routes: [answerTasksDue] };
