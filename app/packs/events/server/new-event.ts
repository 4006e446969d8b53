/** Sets an event up in one go, each part reported by itself: one that fails leaves the others standing. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { counted } from '#core/shared/counted.ts';
import { type AnyRecord, isTableName, newId, type TableName, tableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { ownName } from '#core/shared/self.ts';
import { notes } from '#book/notes/server/door.ts';
import { customTypes } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';
import { enrollContacts } from '#outreach/sequences/shared/enrolment.ts';
import { _evTimeCompose, zoneWord } from '#day/calendar/shared/event-time.ts';
import { type EventRecord, isCalledOff } from '../shared/event.ts';
import { changeProspects } from '../shared/prospects.ts';
import { sendKickoff } from '../shared/kickoff.ts';
import { eventSetup, evWhenErr, makeEvent, type NewEvent, summaryTo, type TeamMember } from '../shared/new-event.ts';
import { fieldTypes } from '../shared/page-design.ts';
import { publishEvent } from '../shared/routes.ts';
import { whenLine } from '../shared/when-line.ts';
import { _evBrandFor, _evFormFieldsClean, _evFromName, orgLogo } from './page-payload.ts';
import { _evRecById } from './records.ts';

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

/** What a route answers, a thrown sentence included. */
function tried<Answer>(asked: Promise<Answer | Refused>): Promise<Answer | Refused> {
  return asked.catch((error: unknown): Refused => ({ ok: false, error: reasonOf(error) }));
}

const isRefused = (answered: object): answered is Refused => 'ok' in answered && answered.ok === false;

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
async function sameEvent({ store }: App, type: TableName, sent: NewEvent, time: string): Promise<EventRecord | undefined> {
  const same = (await store.find(type, { name: sent.name.trim(), date: sent.date, time } as Partial<AnyRecord>)) as EventRecord[];
  const place = sent.kind === 'online' ? '' : sent.location.trim() || sent.address.trim();
  return same.find((event) => !isCalledOff(event) && (!event.eventUrl || firstText(event, 'location', 'address') === place));
}

async function setUp(app: App, sent: NewEvent): Promise<{ id: string; type: string; url: string; parts: Part[] }> {
  const { store } = app;
  const { name, kind, date, start, end, team, capacity } = sent;
  const type = tableName(sent.type);
  const known = team.filter((one) => isTableName(one.kind) && store.get(tableName(one.kind), one.id));
  const withRole = known.filter(({ role }) => role !== 'partner');
  const time = `${_evTimeCompose(start, null)} – ${_evTimeCompose(end, zoneWord() || null)}`;
  const before = await sameEvent(app, type, sent, time);
  const { id } = await store.put(type, {
    ...before,
    id: before?.id ?? newId('Event-'),
    name: name.trim(),
    date,
    time,
    timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    eventFormat: kind,
    location: kind === 'online' ? '' : sent.location.trim(),
    address: kind === 'online' ? '' : sent.address.trim(),
    joinUrl: kind === 'in_person' ? '' : sent.joinUrl.trim(),
    description: sent.description.trim() || text(before?.description),
    ...(capacity > 0 && { capacity }),
    fromName: sent.fromName.trim(),
    replyTo: sent.replyTo.trim(),
    // Guests may have answered what a live page asks: those questions stay, and new ones come after them.
    pageForm: { fields: _evFormFieldsClean([...((before?.eventUrl && before.pageForm?.fields) || []), ...sent.fields]) },
    teamRoles: Object.fromEntries(withRole.map((one) => [one.id, one.role])),
  } as AnyRecord);
  for (const one of known) await store.link(id, one.id);
  const parts: Part[] = [{ ok: true, text: `“${name.trim()}” is on your calendar.` }];
  if (known.length) parts.push({ ok: true, text: `${counted(known.length, 'person is', 'people are')} on its team.` });

  const page = await tried(app.api(publishEvent, { recordId: id, ...(sent.banner && { headerImage: sent.banner }) }));
  const url = isRefused(page) ? '' : page.url;
  parts.push(isRefused(page) ? { ok: false, text: page.error } : { ok: true, text: 'Its registration page is live.' });
  if (!isRefused(page) && page.warning) parts.push({ ok: false, text: page.warning });

  // Events move into one table while the app starts.
  const found = _evRecById(app, id);
  if (found && sent.invite.length) parts.push(...(await invite(app, found.rec, sent.invite, sent.inviteNow && url !== '')));
  const people = withRole.map((one) => one.id);
  const toTell = people.filter((one) => !before?._haveLink?.includes(one));
  if (url && sent.kickoff && toTell.length) {
    const told = await tried(app.api(sendKickoff, { recordId: id, personIds: toTell }));
    if (isRefused(told)) parts.push({ ok: false, text: `The team was not told: ${told.error}` });
    else if (told.sent) parts.push({ ok: true, text: `${counted(told.sent, 'person', 'people')} of the team got their own link.` });
    if (!isRefused(told) && told.failed.length) parts.push({ ok: false, text: `Not told: ${told.failed.join('; ')}.` });
  }
  if (sent.summary && app.answers(summaryTo))
    for (const personId of people) {
      const kept = await tried(app.api(summaryTo, { recordId: id, personId, on: true }));
      if (isRefused(kept)) parts.push({ ok: false, text: `The morning summary: ${kept.error}` });
    }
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
  answer(sendKickoff, { recordId: word, personIds: ids }, async ({ recordId, personIds }, app) => {
    const found = _evRecById(app, recordId);
    const url = text(found?.rec.eventUrl);
    if (!found || !url) return refuse(404, 'Publish the event first.');
    const event = found.rec;
    const when = [whenLine(text(event['date'])), text(event['time'])].filter(Boolean).join(', ');
    const failed: string[] = [];
    const sent: string[] = [];
    for (const id of personIds) {
      const person = (app.store.get('contact', id) ?? app.store.get(tableName('partner'), id)) as AnyRecord | null;
      const to = firstText(person ?? {}, 'email', 'contactEmail');
      if (!person || !to) continue;
      const link = `${url}${url.includes('?') ? '&' : '?'}ref=${encodeURIComponent(id)}`;
      const body = [
        `Hi ${firstText(person, 'firstName') || 'there'},`,
        `The page of “${text(event.name)}” is live${when ? `: ${when}` : ''}. This is your own link, so we see whom you bring:`,
        link,
        ownName(app.loadConfig()),
      ];
      const told = await tried(
        app.api(sendEmail, {
          to: [to],
          subject: `It’s live: ${text(event.name)}`,
          text: body.join('\n\n'),
          purpose: 'outreach',
          kind: 'oneoff',
          source: 'event-kickoff',
        }),
      );
      if (isRefused(told)) failed.push(`${to}: ${told.error}`);
      else sent.push(id);
    }
    const { _haveLink = [] } = (app.store.get(found.type, recordId) ?? {}) as Partial<EventRecord>;
    await app.store.patch(found.type, recordId, { _haveLink: [...new Set([..._haveLink, ...sent])] } as Partial<AnyRecord>);
    return { ok: true, sent: sent.length, failed };
  }),
];
