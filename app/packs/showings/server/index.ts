import type { ServerFeature } from '#core/server/feature.ts';
import { afterTheEvent } from './jobs/after-the-event.ts';
import { prepActions, showingPrep } from './jobs/showing-prep.ts';

export const showings: ServerFeature = { agentJobs: [showingPrep, afterTheEvent], proposedActions: prepActions };
