import { existsSync } from 'node:fs';
import { provide, type ServerFeature } from '#core/server/feature.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { meetingFold } from '#day/calendar/server/door.ts';
import { isMeeting } from '../shared/log.ts';
import { makeAfterMeeting } from './after/after.ts';
import { afterOf, afterRoutes } from './after/routes.ts';
import { comingMeetings, meetingLog } from './door.ts';
import { liveWatch, makeLiveWatch } from './live/detected.ts';
import { liveRoutes } from './live/routes.ts';
import { noteMove } from './log/asked-to-move.ts';
import { _txFileTranscriptNote } from './log/file-note.ts';
import { makeMeetingLinkTick } from './log/link-notes.ts';
import { logRoutes } from './log/routes.ts';
import { logOf, makeMeetingLog } from './log/service.ts';
import { aheadOf, makeAhead } from './prep/candidates.ts';
import { makeMeetingPrep, _meetingPrep } from './prep/prep.ts';
import { prepRoutes } from './prep/routes.ts';
import { calendarSync, followCalendars, makeCalendarSync } from './prep/sync.ts';
import { callQueue, callRoutes, eraseRecordings, makeCallQueue, recordingsOf } from './speech/calls.ts';

const minute = 60_000;

/** A meeting from its preparation over its recording to what follows; each part stands in a folder of its own. */
export const meetings: ServerFeature = {
  foldersOfFiles: (app) => [recordingsOf(app)].filter((folder) => existsSync(folder)),
  services: [
    provide(aheadOf, makeAhead),
    provide(calendarSync, makeCalendarSync),
    provide(_meetingPrep, makeMeetingPrep),
    provide(comingMeetings, ({ use }) => use(_meetingPrep)),
    provide(afterOf, makeAfterMeeting),
    provide(liveWatch, makeLiveWatch),
    provide(callQueue, makeCallQueue),
    provide(logOf, makeMeetingLog),
    provide(meetingLog, ({ use }) => use(logOf)),
    provide(meetingFold, ({ use, now }) => ({
      fold: async (activity) => (await use(logOf).foldLogged(activity))?.activity ?? null,
      held: async (activity) =>
        isMeeting(activity) && Date.parse(activity.meetingStart ?? '') <= now() ? use(logOf).markHeld(activity, { via: 'user' }) : null,
    })),
  ],
  routes: [...liveRoutes, ...callRoutes, ...logRoutes, ...afterRoutes, ...prepRoutes],
  tables: {
    unaudited: ['detected_meeting', 'calendar_mark'],
    heavy: { transcript: ['text', 'segments'], meeting_prep: ['doc'] },
    indexed: {
      detected_meeting: ['state'],
      transcript: ['status'],
      document: ['prepMeetingId'],
      note: ['activityId', 'transcriptId', 'date', 'createdAt'],
      activity: ['completedAt', 'createdAt', 'dueDate'],
    },
  },
  wiping: {
    along: { activity: ['transcript', 'meeting_prep'] },
    after: (app, tables) => tables.includes('transcript') && eraseRecordings(app),
  },
  calls: { _txFileTranscriptNote },
  beforeWrite({ table, record, previous, actor }, { now }) {
    // A colleague's install has noted its own.
    if (table === 'activity' && previous && actor !== 'sync') noteMove(record as Activity, previous as Activity, now());
  },
  onWrite: (write, { use }) => use(aheadOf).noteWrite(write),
  start(app) {
    app.after('calls whose transcription a restart cut short', 20_000, () => app.use(callQueue).resume());
    followCalendars(app);
    app.after('preparing the next meetings', 2 * minute, () => app.use(_meetingPrep).sweep());
    app.every('preparing the next meetings', 15 * minute, () => app.use(_meetingPrep).sweep());
    app.every('the meeting log', 10 * minute, () => app.use(logOf).sweep());
    app.every('meetings and their transcripts', minute, makeMeetingLinkTick(app));
  },
};
