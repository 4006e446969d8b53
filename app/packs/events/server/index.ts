import { provide, type ServerFeature } from '#core/server/feature.ts';
import { eventMail } from '#outreach/sequences/server/door.ts';
import { minuteMs } from '#outreach/sequences/shared/schedule.ts';
import { eventTypes as capableTypes } from '#packs/registry/server/door.ts';
import { eventPages } from '#zones/links/server/door.ts';
import { dayEntries, recordCalendar } from './day-entries.ts';
import { afterEventRoutes } from './after-event.ts';
import { answerMail, makeEventSequences } from './answer-mail.ts';
import { answerAttendance } from './attendance.ts';
import { answerAttendeeList } from './attendee-list.ts';
import { answerPages } from './answer-pages.ts';
import { answerSeats } from './answer-seats.ts';
import { eventRecords, eventSequences, registrations, waitingList } from './door.ts';
import { makeEventMail, readHanded, withdrawing } from './event-mail.ts';
import { answerNewEvent } from './new-event.ts';
import { answerNextEvent } from './next-event.ts';
import { answerKickoff } from './kickoff.ts';
import { eventContext } from './evening/ai-context.ts';
import { answerHostTools, leftTeam } from './evening/host-tools.ts';
import { answerRecap } from './evening/recap.ts';
import { answerSummary, summarySweep } from './evening/summary.ts';
import { eventFollowup } from './event-followup.ts';
import { answerInvites } from './invites.ts';
import { answerInviteLook } from './invite-look.ts';
import { callingOff, deleting, takingDown } from './publish.ts';
import { answerAttending } from './prospects/attending.ts';
import { answerProspects } from './prospects/answer-prospects.ts';
import { keepRemoved, withColleagues } from './prospects/roster.ts';
import { addToEvent } from './prospects/rule-action.ts';
import { followPartners } from './partner-order.ts';
import { _eventRegsSweep, forgetCursors, makeRegistrations } from './pull.ts';
import { makeEventWaitlist } from './seats.ts';
import { followWrite } from './follow-writes.ts';
import { askedByForm } from './asked-by-form.ts';
import { handOver } from './take-over.ts';
import { provideTeams, teamMail } from './team-engagement.ts';
import { _iduzezirSweep, _webLeadsImport, answerWebLeads, formKeyHandOver } from './web-leads.ts';
import { seating } from './guests.ts';
import { _evHealDayOfZones, hostBriefSweep, keepOlderZones, makeEventPages } from './upkeep.ts';
import {
  _eventsUnifyMigrate,
  _evRecById,
  _evRecByTokenGlobal,
  _evTypeIsEventish,
  bakeEvent,
  eventTypes,
  keepFactsInStep,
  keepTimesInStep,
  keepZone,
} from './records.ts';
import { pagesNaming } from './page-payload.ts';
import { eventRecipes } from './recipes.ts';

/** The leads of web forms are pulled as often. */
export const sweepMs: number = 5 * minuteMs;

export const events: ServerFeature = {
  dayEntries,
  recordCalendar,
  agentJobs: [eventFollowup],
  handOver: [handOver, formKeyHandOver],
  automationRecipes: eventRecipes,
  mergedLists: ['eventProspects'],
  keptLists: { marketing_event: { eventProspects: withColleagues } },
  ruleActions: { add_to_event: addToEvent },
  tables: {
    indexed: {
      lead: ['eventId', 'eventRegId'],
      contact: ['sourceEventId'],
      email_send: ['sequenceId', 'trackId'],
      sequence: ['eventId'],
      followup: ['eventId'],
      event_feedback: ['eventId'],
    },
    quiet: ['lead_tombstone'],
  },
  services: [
    provide(eventRecords, (app) => ({
      types: () => eventTypes(app),
      byId: (id) => _evRecById(app, id),
      byToken: (token) => _evRecByTokenGlobal(app, token),
    })),
    provide(registrations, makeRegistrations),
    provide(waitingList, makeEventWaitlist),
    provide(eventSequences, makeEventSequences),
    provide(eventMail, makeEventMail),
    provide(eventPages, makeEventPages),
    provideTeams,
  ],
  retried: [takingDown, callingOff, deleting, withdrawing, seating],
  routes: [
    answerAttendance,
    ...answerAttendeeList,
    ...answerPages,
    ...answerHostTools,
    ...answerRecap,
    ...answerSummary,
    ...answerSeats,
    ...answerMail,
    ...answerWebLeads,
    ...answerInvites,
    ...afterEventRoutes,
    ...answerProspects,
    ...answerAttending,
    ...answerNewEvent,
    ...answerNextEvent,
    answerKickoff,
    ...answerInviteLook,
  ],
  pagesNaming,
  recordSteps: askedByForm,
  notProspect: teamMail,
  cardContracts: { event_registered: { aiContext: eventContext } },
  bakeEvent,
  beforeWrite({ table, record, previous, actor }, app) {
    // A colleague's install has brought them in step itself.
    const isEvent = _evTypeIsEventish(app, table);
    if (previous && isEvent) (actor === 'sync' ? keepRemoved : keepFactsInStep)(record, previous);
    // Of the registry as it is now: a pack may have been installed a moment ago.
    const definition = app.use(capableTypes)._evCapDef(table);
    if (definition && previous) keepTimesInStep(record, previous, definition);
    if (definition) Object.assign(record, bakeEvent(record, definition));
    if (isEvent && actor !== 'sync') keepZone(record, previous);
  },
  onWrite: followWrite,
  async onLink(change, app) {
    await Promise.all([leftTeam(app, change), followPartners(app, change)]);
  },
  belongingTo: async (id, type, app) => (type === 'contact' && _evRecById(app, id)?.rec.eventProspects) || [],
  fetchAnew: forgetCursors,
  start(app) {
    app.after('saved events that move to the events', 0, () => _eventsUnifyMigrate(app));
    app.after('events whose time names no zone', 0, () => keepOlderZones(app));
    app.after('reminders on the clock of their event', minuteMs, () => _evHealDayOfZones(app));
    app.every('registrations for events', sweepMs, () => _eventRegsSweep(app));
    app.every('leads from web forms', sweepMs, () => _webLeadsImport(app));
    app.every('people who were met', sweepMs, () => _iduzezirSweep(app));
    app.every('event mail that the cloud has sent', 10 * minuteMs, () => readHanded(app));
    app.every('summaries of events', 10 * minuteMs, () => summarySweep(app));
    app.every('briefs for the hosts', 10 * minuteMs, () => hostBriefSweep(app));
  },
};
