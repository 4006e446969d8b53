import type { ServerFeature } from '#core/server/feature.ts';
import { creatorDeadlines } from './creator-deadlines.ts';

export const creators: ServerFeature = { agentJobs: [creatorDeadlines] };
