import type { ServerFeature } from '#core/server/feature.ts';
import { dayEntries } from './day-entries.ts';
import { homeFeedback } from './feedback.ts';
import { afterTheEvent } from './jobs/after-the-event.ts';
import { prepActions, showingPrep } from './jobs/showing-prep.ts';

export const showings: ServerFeature = { dayEntries, homeFeedback, agentJobs: [showingPrep, afterTheEvent], proposedActions: prepActions };
