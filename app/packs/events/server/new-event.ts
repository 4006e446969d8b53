/** Sets an event up in one go, each part reported by itself: one that fails leaves the others standing. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { counted } from '#core/shared/counted.ts';
import { type AnyRecord, isTableName, newId, type TableName, tableName } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { notes } from '#book/notes/server/door.ts';
import { customTypes } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import { enrollContacts } from '#outreach/sequences/shared/enrolment.ts';
import { type EventRecord, isCalledOff } from '../shared/event.ts';
import { changeProspects } from '../shared/prospects.ts';
import { sendKickoff } from '../shared/kickoff.ts';
import { eventSetup, evWhenErr, makeEvent, type NewEvent, summaryTo, type TeamMember, hoursText } from '../shared/new-event.ts';
import { fieldTypes } from '../shared/page-design.ts';
import { publishEvent } from '../shared/routes.ts';
import { mailImage } from './answer-pages.ts';
import { _evBrandFor, _evFormFieldsClean, _evFromName, orgLogo } from './page-payload.ts';
import { _evRecById } from './records.ts';
import { isRefused, tried } from './tried.ts';

/** The table that new events go into, by the types that this install has. */
export function eventTable(types: Iterable<string>): string {
  const all = [...types];
  if (all.includes('marketing_event')) return 'marketing_event';
  return all.find((type) => /event/i.test(type) && !/open_house|showing/i.test(type)) ?? 'marketing_event';
}

async function own(app: App): Promise<TeamMember | undefined> {
  const { userEmail = '' } = app.loadConfig();
  const contact = app.store.get('contact', app.use(notes).getContactIdByEmail(userEmail) ?? '');
  if (!contact) return undefined;
  const [name, email] = [displayName('contact', contact), text(contact.email)];
  const sub = [firstText(contact, 'jobTitle'), firstText(contact, 'company')].filter(Boolean).join(' · ');
  return { kind: 'contact', id: contact.id, name: name || email || 'You', email, sub, role: 'host' };
}

async function invite(app: App, event: EventRecord, people: readonly string[], isNow: boolean): Promise<Part[]> {
  const listed = await tried(app.api(changeProspects, { recordId: event.id, add: [...people] }));
  if (isRefused(listed)) return [{ ok: false, text: `The invite list was not saved: ${listed.error}` }];
  const parts: Part[] = [{ ok: true, text: `${counted(people.length, 'person is', 'people are')} on the invite list.` }];
  if (!isNow) return parts;
  const { inviteSeqId = '' } = event;
  if (!inviteSeqId) return [...parts, { ok: false, text: 'The invite did not go out: the event has no invite yet.' }];
  const rows = await app.store.find('scheduled_email', { sequenceId: inviteSeqId });
  const had = new Set(rows.flatMap(({ status, contactId }) => (status === 'cancelled' ? [] : contactId)));
  const fresh = people.filter((id) => !had.has(id));
  if (fresh.length < people.length)
    parts.push({ ok: null, text: `${counted(people.length - fresh.length, 'person', 'people')} had the invite before.` });
  if (!fresh.length) return parts;
  const sent = await tried(app.api(enrollContacts, { contactIds: fresh, sequenceId: inviteSeqId, force: true }));
  if (isRefused(sent)) return [...parts, { ok: false, text: `The invite did not go out: ${sent.error}` }];
  const { enrolled = 0, blocked = 0 } = sent;
  const left = blocked ? `; ${blocked} may not be written to` : '';
  return [...parts, { ok: enrolled > 0, text: `The invite goes out to ${counted(enrolled, 'person', 'people')}${left}.` }];
}

/**
 * The event that was set up before, such as when its page could not go up: setting it up again goes on with it. One that is live
 * has guests, so another place makes another event.
 */
async function sameEvent({ store }: App, type: TableName, sent: NewEvent): Promise<EventRecord | undefined> {
  const same = (await store.find(type, {
    name: sent.name.trim(),
    date: sent.date,
    time: hoursText(sent),
  } as Partial<AnyRecord>)) as EventRecord[];
  const place = sent.kind === 'online' ? '' : sent.location.trim() || sent.address.trim();
  return same.find((event) => !isCalledOff(event) && (!event.eventUrl || firstText(event, 'location', 'address') === place));
}

function recordOf(sent: NewEvent, before: EventRecord | undefined, team: NewEvent['team']): AnyRecord {
  const { name, kind, date, capacity } = sent;
  return {
    ...before,
    id: before?.id ?? newId('Event-'),
    name: name.trim(),
    date,
    time: hoursText(sent),
    timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    eventFormat: kind,
    location: kind === 'online' ? '' : sent.location.trim(),
    address: kind === 'online' ? '' : sent.address.trim(),
    joinUrl: kind === 'in_person' ? '' : sent.joinUrl.trim(),
    description: sent.description.trim() || text(before?.description),
    // Empty is no limit; the seats of a live page stay, as its words do.
    capacity: capacity || (before?.eventUrl && before.capacity) || undefined,
    fromName: sent.fromName.trim(),
    replyTo: sent.replyTo.trim(),
    // Guests may have answered what a live page asks: those questions stay, and new ones come after them.
    pageForm: { fields: _evFormFieldsClean([...((before?.eventUrl && before.pageForm?.fields) || []), ...sent.fields]) },
    teamRoles: Object.fromEntries(team.map(({ id, role }) => [id, role])),
  } as AnyRecord;
}

async function putOnline(
  app: App,
  recordId: string,
  { banner: headerImage, mailImage }: NewEvent,
): Promise<{ url: string; parts: Part[] }> {
  const page = await tried(app.api(publishEvent, { recordId, ...(headerImage && { headerImage, mailImage }) }));
  if (isRefused(page)) return { url: '', parts: [{ ok: false, text: page.error }] };
  const { url, warning } = page;
  return { url, parts: [{ ok: true, text: 'Its registration page is live.' }, ...(warning ? [{ ok: false, text: warning }] : [])] };
}

async function tellTeam(app: App, recordId: string, personIds: string[]): Promise<Part[]> {
  const told = await tried(app.api(sendKickoff, { recordId, personIds }));
  if (isRefused(told)) return [{ ok: false, text: `The team was not told: ${told.error}` }];
  const { sent, failed } = told;
  return [
    ...(sent ? [{ ok: true, text: `${counted(sent, 'person', 'people')} of the team got their own link.` }] : []),
    ...(failed.length ? [{ ok: false, text: `Not told: ${failed.join('; ')}` }] : []),
  ];
}

async function sendSummaries(app: App, recordId: string, people: readonly string[]): Promise<Part[]> {
  const parts: Part[] = [];
  for (const personId of people) {
    const kept = await tried(app.api(summaryTo, { recordId, personId, on: true }));
    if (isRefused(kept)) parts.push({ ok: false, text: `The morning summary: ${kept.error}` });
  }
  return parts;
}

async function setUp(app: App, sent: NewEvent): Promise<{ id: string; type: string; url: string; parts: Part[] }> {
  const { store } = app;
  const type = tableName(sent.type);
  const known = sent.team.filter((one) => isTableName(one.kind) && store.get(tableName(one.kind), one.id));
  const withRole = known.filter(({ role }) => role !== 'partner');
  const before = await sameEvent(app, type, sent);
  const { id } = await store.put(type, recordOf(sent, before, withRole));
  for (const one of known) await store.link(id, one.id);
  const parts: Part[] = [{ ok: true, text: `“${sent.name.trim()}” is on your calendar.` }];
  if (known.length) parts.push({ ok: true, text: `${counted(known.length, 'person is', 'people are')} on its team.` });

  const page = await putOnline(app, id, sent);
  const { url } = page;
  parts.push(...page.parts);
  // Events move into one table while the app starts.
  const found = _evRecById(app, id);
  if (found && sent.invite.length) parts.push(...(await invite(app, found.rec, sent.invite, sent.inviteNow && url !== '')));
  const people = withRole.map((one) => one.id);
  const toTell = people.filter((one) => !before?._haveLink?.includes(one));
  if (url && sent.kickoff && toTell.length) parts.push(...(await tellTeam(app, id, toTell)));
  if (!url && ((sent.inviteNow && sent.invite.length) || (sent.kickoff && toTell.length)))
    parts.push({ ok: false, text: 'Nobody was written to, as there is no page yet. Once it is up, send the invite from the event.' });
  if (sent.summary && app.answers(summaryTo)) parts.push(...(await sendSummaries(app, id, people)));
  return { id, type: found?.type ?? type, url, parts };
}

const ids = z.array(z.string()).max(5000);
const word = z.string();

export const answerNewEvent: Answered[] = [
  answer(eventSetup, {}, async (_, app) => {
    const [me, config] = [await own(app), app.loadConfig()];
    const orgName = firstText(config, 'orgName', 'companyName', 'company', 'userCompany');
    const page = { virtual: null, orgLogo: orgLogo(config), orgName, partners: [], hostLogos: {}, hostGroups: [] };
    return {
      ok: true,
      type: eventTable(app.use(customTypes).all().keys()),
      fromName: _evFromName(config),
      user: ownName(config),
      brand: { ...(await _evBrandFor(app, { id: '' })), page },
      canSummarize: app.answers(summaryTo),
      ...(me && { me }),
    };
  }),
  answer(
    makeEvent,
    {
      type: word,
      name: word,
      kind: z.enum(['in_person', 'online', 'hybrid']),
      date: word,
      start: word,
      end: word,
      location: word,
      address: word,
      joinUrl: word,
      description: word,
      banner: word.max(2_000_000),
      mailImage: mailImage.optional(),
      team: z.array(z.object({ kind: word, id: word, role: z.enum(['host', 'support', 'partner']) })).max(200),
      fields: z.array(z.object({ key: word, label: word, type: z.enum(fieldTypes), required: z.boolean() })).max(20),
      capacity: z.number().min(0),
      fromName: word,
      replyTo: word,
      invite: ids,
      inviteNow: z.boolean(),
      kickoff: z.boolean(),
      summary: z.boolean(),
    },
    async (sent, app) => {
      const fault = evWhenErr(sent, localDay(new Date(app.now())));
      if (fault) return refuse(400, fault);
      if (sent.type !== eventTable(app.use(customTypes).all().keys())) return refuse(400, 'Events are not kept in that table.');
      return { ok: true, ...(await setUp(app, sent)) };
    },
  ),
];
