import { provide, type ServerFeature } from '#core/server/feature.ts';
import { meetingFold } from '#day/calendar/server/door.ts';
import { makeAfterMeeting } from './after/after.ts';
import { afterOf, afterRoutes } from './after/routes.ts';
import { meetingLog } from './door.ts';
import { _txFileTranscriptNote } from './log/file-note.ts';
import { makeMeetingLinkTick } from './log/link-notes.ts';
import { logRoutes } from './log/routes.ts';
import { logOf, makeMeetingLog } from './log/service.ts';

const minute = 60_000;

/** A meeting from its preparation over its recording to what follows; each part stands in a folder of its own. */
export const meetings: ServerFeature = {
  services: [
    provide(afterOf, makeAfterMeeting),
    provide(logOf, makeMeetingLog),
    provide(meetingLog, ({ use }) => use(logOf)),
    provide(meetingFold, ({ use }) => ({
      fold: async (activity) => (await use(logOf).foldLogged(activity))?.activity ?? null,
    })),
  ],
  routes: [...logRoutes, ...afterRoutes],
  tables: {
    unaudited: ['detected_meeting'],
    indexed: { note: ['activityId', 'transcriptId', 'date', 'createdAt'], activity: ['completedAt', 'createdAt'] },
  },
  calls: { _txFileTranscriptNote },
  start(app) {
    app.every('the meeting log', 10 * minute, () => app.use(logOf).sweep());
    app.every('meetings and their transcripts', minute, makeMeetingLinkTick(app));
  },
};
