/** After an event: who came and who didn't, who was asked and never registered, and what each of them gets. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { type Reply, refuse } from '#core/server/reply.ts';
import type { Refused, Route } from '#core/shared/route.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { enrollContacts } from '#outreach/sequences/shared/enrolment.ts';
import { _zvSendClass } from '#mail/mailbox/shared/message.ts';
import type { Sequence } from '#outreach/sequences/shared/sequence.ts';
import { hasStatus } from '#outreach/sequences/shared/scheduled-email.ts';
import { genuineOpens } from '#outreach/tracking/shared/scanner-clicks.ts';
import { eventRecords, type FoundEvent } from './door.ts';
import { _evDateOf, _evWindowMs } from '#day/calendar/shared/event-clock.ts';
import { isCalledOff, registrationState, sequencesOf } from '../shared/event.ts';
import type { InviteStatus } from '../shared/prospects.ts';
import { markAttendance } from '../shared/routes.ts';
import { guestIds } from './guests.ts';
import { _evInviteMap } from './prospects/invite-map.ts';
import { isHostedElsewhere } from './records.ts';
import {
  type AfterEventPlan,
  type EventPart,
  eventsToFollow,
  type EventSummary,
  type EventToFollow,
  type Guest,
  type Invited,
  runAfterEvent,
  type SequenceInfo,
  type ToEnroll,
} from '#day/walkthroughs/shared/after-event.ts';

const mostEvents = 40;
const eventFields = [
  'name',
  'title',
  'label',
  'date',
  'when',
  'start_date',
  'startDate',
  'inviteSeqId',
  'afterEventRanAt',
  'status',
] as const;
const dateFields = ['date', 'when', 'start_date', 'startDate'] as const;

/** An invitation never reached them. */
const outOfReach: ReadonlySet<InviteStatus> = new Set(['bounced', 'left']);

const detailOf = (...parts: unknown[]): string => parts.filter(Boolean).join(' · ');

async function listEvents(app: App): Promise<EventSummary[]> {
  const { store } = app;
  const counts = new Map<string, { registered: number; attended: number; noShow: number }>();
  await eachInSteps(
    await store.findLiteSoon('lead', ['eventId', 'status', 'attended', 'noShow']),
    ({ eventId, status, attended, noShow }) => {
      if (!eventId || registrationState(String(status ?? '')) !== 'registered') return;
      const own = counts.get(String(eventId)) ?? { registered: 0, attended: 0, noShow: 0 };
      own.registered += 1;
      if (attended) own.attended += 1;
      else if (noShow) own.noShow += 1;
      counts.set(String(eventId), own);
    },
  );
  const now = app.now();
  const events: { at: number; summary: EventSummary }[] = [];
  for (const type of app.use(eventRecords).types())
    await eachInSteps(await store.findLiteSoon(type, eventFields), (row) => {
      const at = _evDateOf(row)?.getTime();
      if (at === undefined || isCalledOff(row)) return;
      const { registered, attended, noShow } = counts.get(row.id) ?? { registered: 0, attended: 0, noShow: 0 };
      const summary = {
        id: row.id,
        type,
        name: displayName(type, row) || row.id,
        when: firstText(row, ...dateFields),
        past: at < now,
        registered,
        attended,
        noShow,
        hasInvites: Boolean(row.inviteSeqId),
        followedUpAt: String(row.afterEventRanAt ?? ''),
      };
      events.push({ at, summary });
    });
  const [past, coming] = [events.filter(({ summary }) => summary.past), events.filter(({ summary }) => !summary.past)];
  const ordered = [...past.toSorted((a, b) => b.at - a.at), ...coming.toSorted((a, b) => a.at - b.at)];
  return ordered.slice(0, mostEvents).map(({ summary }) => summary);
}

function seqInfo({ store }: App, id: string | undefined): SequenceInfo | null {
  const sequence = store.get('sequence', id ?? '');
  if (!sequence) return null;
  const steps = (sequence.steps ?? []).map((step, at) => ({
    n: at + 1,
    kind: firstText(step, 'type', 'kind', 'channel') || 'email',
    name: firstText(step, 'name', 'subject', 'followupName') || store.get('followup', step.followupId ?? '')?.name || `Step ${at + 1}`,
    delayDays: Number(firstText(step, 'delayDays', 'delay', 'waitDays')) || 0,
  }));
  const { name, archived = false, delayDays = 0 } = sequence;
  return { id: sequence.id, name: name || sequence.id, steps, archived, delayDays };
}

/** Who was sent the invitation and isn't among the guests, by what they did with it. Whoever wrote back has answered. */
async function askedTo(
  app: App,
  { rec }: FoundEvent,
  leads: readonly Lead[],
): Promise<Pick<EventToFollow['people'], 'clicked' | 'invited'>> {
  const { store } = app;
  const guests = new Set((await Promise.all(leads.map((lead) => guestIds(app, lead)))).flat());
  const { statusOf } = await _evInviteMap(app, rec, rec.id);
  const [found, answered] = [new Map<string, Invited>(), new Set<string>()];
  for (const sent of rec.inviteSeqId ? await store.find('email_send', { sequenceId: rec.inviteSeqId }) : []) {
    await pause();
    const contact = store.get('contact', sent.contactId ?? '');
    if (!contact || _zvSendClass(sent) === 'unsent' || guests.has(contact.id) || _doNotContact(contact)) continue;
    const status = statusOf(contact);
    if (outOfReach.has(status)) continue;
    if (status === 'replied') answered.add(contact.id);
    const track = store.get('email_track', sent.trackId ?? '');
    const person = found.get(contact.id) ?? {
      contactId: contact.id,
      name: displayName('contact', contact),
      detail: detailOf(contact.email, firstText(contact, 'company')),
      clicks: 0,
      opens: 0,
    };
    if (!track?.clickSuspect) person.clicks += Number(track?.clickCount) || 0;
    person.opens += genuineOpens(track);
    found.set(contact.id, person);
  }
  const asked = [...found.values()].toSorted((a, b) => b.clicks - a.clicks || b.opens - a.opens);
  return {
    clicked: asked.filter(({ clicks }) => clicks > 0),
    invited: asked.filter(({ clicks, contactId }) => clicks === 0 && !answered.has(contactId)),
  };
}

/** Of other events, only the invitation to one that is still to come: the rest of their mail is for their guests. */
function canBePicked({ use, now }: App, { id, archived, eventId, postEvent }: Sequence): boolean {
  if (archived || postEvent || !eventId) return !archived && !postEvent;
  const event = use(eventRecords).byId(eventId)?.rec;
  return event?.inviteSeqId === id && !isCalledOff(event) && _evWindowMs(event).startsAt > now();
}

async function readEvent(app: App, id: string): Promise<({ ok: true } & EventToFollow) | Refused> {
  const found = app.use(eventRecords).byId(id);
  if (!found) return { ok: false, error: 'event not found' };
  const { rec, type } = found;
  const leads = await app.store.find('lead', { eventId: id });
  const registered = leads
    .filter(({ status }) => registrationState(status) === 'registered')
    .map((lead): Guest => ({
      leadId: lead.id,
      name: displayName('lead', lead),
      detail: detailOf(lead.email, lead.company),
      attended: lead.attended === true,
      noShow: lead.noShow === true,
    }));
  const own = new Set(sequencesOf(rec));
  const allSeqs = app.store
    .getAll('sequence')
    .filter((sequence) => !own.has(sequence.id) && canBePicked(app, sequence))
    .map(({ id: seqId, name, steps = [] }) => ({ id: seqId, name: name || seqId, steps: steps.length }));
  return {
    ok: true,
    event: { id, name: displayName(type, rec) || id, when: firstText(rec, ...dateFields) },
    people: {
      registered: registered.toSorted((a, b) => a.name.localeCompare(b.name)),
      ...(await askedTo(app, found, leads)),
    },
    allSeqs: allSeqs.toSorted((a, b) => a.name.localeCompare(b.name)),
    followup: seqInfo(app, rec.followupSeqId),
    noshow: seqInfo(app, rec.noShowSeqId),
    ...(isHostedElsewhere(app, rec) && { elsewhere: true }),
  };
}

const attendance = {
  attended: { done: 'marked attended', sequence: 'Follow-up', failed: 'Attended' },
  noshow: { done: 'marked no-show', sequence: 'No-show', failed: 'No-show' },
} as const;

async function mark(app: App, recordId: string, leadIds: string[], key: 'attended' | 'noshow'): Promise<EventPart> {
  const { done, sequence, failed } = attendance[key];
  const answered = await app.api(markAttendance, { recordId, leadIds, mode: key });
  if (!answered.ok) return { ok: false, key, text: `${failed} did not save: ${answered.error}` };
  const follows = answered.elsewhere
    ? 'their emails leave from the computer that published the event’s page'
    : `${answered.enrolled ?? 0} enrolled in the ${sequence} sequence`;
  return { ok: true, key, text: `${answered.marked} ${done}; ${follows}` };
}

const lists = {
  clicked: { who: 'who clicked', list: 'The clicked list' },
  invited: { who: 'who never answered', list: 'The invited list' },
} as const;

/** Whoever has had this sequence, or is in it, doesn't get it again. */
async function notYetIn({ store }: App, { sequenceId, contactIds }: ToEnroll): Promise<string[]> {
  const fresh: string[] = [];
  for (const contactId of new Set(contactIds)) {
    await pause();
    const rows = await store.find('scheduled_email', { contactId });
    if (!rows.some((row) => row.sequenceId === sequenceId && !hasStatus(row, ['cancelled']))) fresh.push(contactId);
  }
  return fresh;
}

async function enrol(app: App, asked: ToEnroll, key: 'clicked' | 'invited'): Promise<EventPart> {
  const { who, list } = lists[key];
  const contactIds = await notYetIn(app, asked);
  const total = asked.contactIds.length;
  const answered = contactIds.length
    ? await app.api(enrollContacts, { contactIds, sequenceId: asked.sequenceId })
    : { enrolled: 0, blocked: 0 };
  if ('error' in answered) return { ok: false, key, text: `${list} did not enrol: ${answered.error}` };
  const { enrolled = contactIds.length, blocked = 0 } = answered;
  const held = blocked + total - contactIds.length;
  const why = held ? ` (${held} held back: already in a sequence, do-not-contact, or no address)` : '';
  return { ok: true, key, text: `${enrolled} of ${total} ${who} enrolled${why}` };
}

async function run(app: App, plan: AfterEventPlan): Promise<{ ok: true; event: string; parts: EventPart[] } | Reply> {
  const found = app.use(eventRecords).byId(plan.event);
  if (!found) return refuse(400, 'event not found');
  const parts: EventPart[] = [];
  for (const key of ['attended', 'noshow'] as const) if (plan[key]?.length) parts.push(await mark(app, plan.event, plan[key], key));
  for (const key of ['clicked', 'invited'] as const) {
    const asked = plan[key];
    if (asked?.sequenceId && asked.contactIds.length) parts.push(await enrol(app, asked, key));
  }
  // An event of which nothing could be done has not been followed up.
  if (!parts.length || parts.some(({ ok }) => ok))
    await app.store.patch(found.type, found.rec.id, { afterEventRanAt: new Date(app.now()).toISOString() } as object);
  return { ok: true, event: displayName(found.type, found.rec) || 'the event', parts };
}

const ids = z.array(z.string()).optional();
const toEnroll = z.object({ sequenceId: z.string(), contactIds: z.array(z.string()) }).optional();
/** With an event, its people; without one, the list. */
const either: Route<{ event?: string | undefined }, { ok: true; events: EventSummary[] } | ({ ok: true } & EventToFollow)> =
  eventsToFollow as never;

export const afterEventRoutes: Answered[] = [
  answer(either, { event: z.string().optional() }, async ({ event }, app) =>
    event ? readEvent(app, event) : { ok: true, events: await listEvents(app) },
  ),
  answer(runAfterEvent, { event: z.string(), attended: ids, noshow: ids, clicked: toEnroll, invited: toEnroll }, (plan, app) =>
    run(app, plan),
  ),
];
