import type { ServerFeature } from '#core/server/feature.ts';
import { answerZones } from './answer-zones.ts';

export const hub: ServerFeature = { routes: answerZones };
