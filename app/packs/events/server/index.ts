import { provide, type ServerFeature } from '#core/server/feature.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { eventMail } from '#outreach/sequences/server/door.ts';
import { minuteMs } from '#outreach/sequences/shared/schedule.ts';
import { eventTypes as capableTypes } from '#packs/registry/server/door.ts';
import { eventPages } from '#zones/links/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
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
import { answerKickoff } from './kickoff.ts';
import { eventContext } from './evening/ai-context.ts';
import { answerHostTools, leftTeam } from './evening/host-tools.ts';
import { answerRecap } from './evening/recap.ts';
import { answerSummary, summarySweep } from './evening/summary.ts';
import { eventFollowup } from './event-followup.ts';
import { answerInvites } from './invites.ts';
import { answerInviteLook } from './invite-look.ts';
import { _evRecordDeleted, callingOff, deleting, followOnPage, takingDown } from './publish.ts';
import { answerAttending } from './prospects/attending.ts';
import { answerProspects } from './prospects/answer-prospects.ts';
import { keepRemoved, withColleagues } from './prospects/roster.ts';
import { addToEvent } from './prospects/rule-action.ts';
import { _eventRegsSweep, makeRegistrations } from './pull.ts';
import { makeEventWaitlist } from './seats.ts';
import { isCalledOff } from '../shared/event.ts';
import { followFacts } from './follow-facts.ts';
import { _evReanchor, followAddress, followState, writeAnew } from './queued-mails.ts';
import { followMark } from './marking.ts';
import { isErase } from '#team/privacy/shared/privacy.ts';
import { tombstoneOf } from './registration.ts';
import { handOver } from './take-over.ts';
import { provideTeams, teamMail } from './team-engagement.ts';
import { _iduzezirSweep, _webLeadsImport, answerWebLeads, formKeyHandOver } from './web-leads.ts';
import { followAlone, followSeat, leaveSequences, seating } from './guests.ts';
import { _evHealDayOfZones, hostBriefSweep, makeEventPages, movedEvent } from './upkeep.ts';
import {
  _eventsUnifyMigrate,
  _evRecById,
  _evRecByTokenGlobal,
  _evTypeIsEventish,
  bakeEvent,
  eventTypes,
  keepFactsInStep,
  keepTimesInStep,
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
    answerKickoff,
    ...answerInviteLook,
  ],
  pagesNaming,
  notProspect: teamMail,
  cardContracts: { event_registered: { aiContext: eventContext } },
  bakeEvent,
  beforeWrite({ table, record, previous, actor }, app) {
    // A colleague's install has brought them in step itself.
    if (previous && _evTypeIsEventish(app, table)) (actor === 'sync' ? keepRemoved : keepFactsInStep)(record, previous);
    // Of the registry as it is now: a pack may have been installed a moment ago.
    const definition = app.use(capableTypes)._evCapDef(table);
    if (definition && previous) keepTimesInStep(record, previous, definition);
    if (definition) Object.assign(record, bakeEvent(record, definition));
  },
  async onWrite({ action, table, record, previous, into, reason, actor }, app) {
    if (action === 'update' && previous && _evTypeIsEventish(app, table)) {
      const isMoved = movedEvent(previous, record);
      const isSwitched = isCalledOff(previous) !== isCalledOff(record);
      if (isMoved) await _evReanchor(app, record, previous);
      if (isMoved || isSwitched || Boolean(previous['unpublishedAt']) !== Boolean(record['unpublishedAt'])) await followState(app, record);
      if (isSwitched) await followOnPage(app, record);
      // What waits has its new time by now, and is written anew.
      await followFacts(app, previous, record);
    }
    if (
      table === 'followup' &&
      action === 'update' &&
      (previous?.['body'] !== record['body'] || previous?.['subject'] !== record['subject'])
    ) {
      const event = _evRecById(app, firstText(record, 'eventId'));
      if (event) await writeAnew(app, event.rec, record.id);
    }
    if ((table === 'contact' || table === 'lead') && previous && action === 'update') await followAddress(app, previous, record);
    // What the page itself said is followed as it is taken in, and must not come back to it over what the guest says next.
    if (table === 'lead' && action !== 'delete' && actor !== 'zone') followSeat(app, record as Lead, previous);
    if (table === 'lead' && action === 'update' && previous?.['contactId'] && !record['contactId'])
      followAlone(app, record as Lead, previous);
    if (table === 'lead' && action !== 'delete' && actor === 'sync') await followMark(app, record as Lead, previous as Lead | undefined);
    if (action !== 'delete') return;
    // One that moved to another table is still on file; of two that were merged, the one that stays has the page and the guests.
    if (_evTypeIsEventish(app, table) && !into && !_evRecById(app, record.id)) await _evRecordDeleted(app, record);
    const { eventId = '', eventRegId, webLeadId, email = '', converted, contactId = '' } = record as Lead;
    const event = table === 'lead' && !into && _evRecById(app, eventId);
    // A registration that is deleted is none any more; who became a contact first still comes.
    if (event && !converted) await leaveSequences(app, record as Lead, event.rec);
    // Without it, their link to the event would make the guest one of its hosts.
    if (event && converted && !event.rec.teamRoles?.[contactId]) await app.store.unlink(eventId, contactId);
    for (const id of table === 'lead' ? [eventRegId, webLeadId] : [])
      // An erased person's address stays nowhere.
      if (id) await app.store.put('lead_tombstone', tombstoneOf(app, id, isErase(reason) ? '' : email), { actor: 'system' });
  },
  onLink: (change, app) => leftTeam(app, change),
  belongingTo: async (id, type, app) => (type === 'contact' && _evRecById(app, id)?.rec.eventProspects) || [],
  start(app) {
    app.after('saved events that move to the events', 0, () => _eventsUnifyMigrate(app));
    app.after('reminders on the clock of their event', minuteMs, () => _evHealDayOfZones(app));
    app.every('registrations for events', sweepMs, () => _eventRegsSweep(app));
    app.every('leads from web forms', sweepMs, () => _webLeadsImport(app));
    app.every('people who were met', sweepMs, () => _iduzezirSweep(app));
    app.every('event mail that the cloud has sent', 10 * minuteMs, () => readHanded(app));
    app.every('summaries of events', 10 * minuteMs, () => summarySweep(app));
    app.every('briefs for the hosts', 10 * minuteMs, () => hostBriefSweep(app));
  },
};
