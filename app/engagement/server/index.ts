import type { ServerFeature } from '#core/server/feature.ts';
import { answerStanding } from './standing.ts';

export const engagement: ServerFeature = { routes: answerStanding };
