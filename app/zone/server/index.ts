import type { ServerFeature } from '#core/server/feature.ts';
import { answerZones } from './answer-zones.ts';

export const zone: ServerFeature = { routes: answerZones };
