import { followSetting } from '#core/server/config/follow-setting.ts';
import { provide, type ServerFeature } from '#core/server/feature.ts';
import { activitiesCard } from './ai-card.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { answerActivities, keepDaysTogether, leaveType, tellGoogle } from './activities.ts';
import { hoursHandOver } from './booking/page.ts';
import { bookingRoutes, bookingSweep } from './booking/routes.ts';
import { makeBookingSweep } from './booking/sweep.ts';
import { feedReader, googleCal } from './door.ts';
import { answerBusy } from './feeds/busy.ts';
import { makeFeedReader } from './feeds/reader.ts';
import { followEvent } from './events/event-meeting.ts';
import { _importInviteMeetings, lastTold } from './events/invitations.ts';
import { eventRoutes } from './events/routes.ts';
import { feedRoutes } from './feeds/routes.ts';
import { meetingsByGuest, placeMeetings, readGuests } from './guests-on-file.ts';
import { makeGoogleCal } from './google/connector.ts';
import { googleRoutes } from './google/guests.ts';
import { tellWaiting, untold } from './google/write-events.ts';
import { findMeetings } from './find-meetings.ts';
import { inviteRoutes } from './invite/invites.ts';
import { rsvpRoutes } from './invite/rsvp.ts';
import { dayEntries } from './on-day.ts';
import { makeMeetingSweep, reminderRoutes, settleInvitation } from './reminders.ts';

export const calendar: ServerFeature = {
  services: [
    provide(feedReader, makeFeedReader),
    provide(googleCal, makeGoogleCal),
    provide(bookingSweep, makeBookingSweep),
    provide(meetingsByGuest, readGuests),
    provide(lastTold, () => new Map()),
  ],
  routes: [
    ...answerActivities,
    ...feedRoutes,
    answerBusy,
    ...googleRoutes,
    ...inviteRoutes,
    ...rsvpRoutes,
    ...bookingRoutes,
    ...eventRoutes,
    ...reminderRoutes,
  ],
  tables: { indexed: { activity: ['meetingStart', 'gcalEventId', 'icsUid', 'eventId'], meeting: ['emailId', 'startsAt', 'via', 'uid'] } },
  // Whoever has the address of a calendar can read it.
  config: { secrets: ['calendarFeeds[].url', 'calIcsGoogle', 'calIcsOutlook'] },
  cardContracts: { activities: activitiesCard },
  handOver: [hoursHandOver],
  retried: [untold],
  dayEntries,
  searchedToo: findMeetings,
  onTypeRemoved: leaveType,
  beforeWrite({ table, record, previous, actor }) {
    if (table === 'activity' && previous && actor === 'user') keepDaysTogether(record as Activity, previous as Activity);
  },
  onWrite(write, app) {
    // A colleague may move the user's meeting, but not take it from its guests.
    const isEdit = write.actor === 'sync' && write.action === 'update';
    if (write.table === 'activity' && (write.actor === 'user' || isEdit)) tellGoogle(app, write);
    if (write.table === 'contact') return placeMeetings(app, write);
    return write.table === 'activity' ? settleInvitation(app, write) : followEvent(write, app);
  },
  mail: {
    onImport: (mail, files, app) => _importInviteMeetings(app, mail, files, app.store.get('contact', mail.contactId ?? '')),
  },
  start(app) {
    app.every('meetings found in mail', 5 * 60_000, makeMeetingSweep(app));
    followSetting(
      app,
      ({ googleOAuth }) => googleOAuth?.connectedAt,
      'meetings that Google can hear of again',
      () => tellWaiting(app),
    );
    app.every('what visitors booked', 120_000, () => app.config.isLocked() || app.use(bookingSweep).run());
  },
};
