/** Brings what the hosts marked on their phones onto the guests' leads, and into notes. */
import type { App } from '#core/server/app.ts';
import { counted } from '#core/shared/counted.ts';
import { newId } from '#core/shared/records.ts';
import { areOthers } from '#book/contacts/shared/same-person.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { notes } from '#book/notes/server/door.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { CheckinPerson } from '../../shared/evening/hosted.ts';
import {
  _evAttendanceStats,
  _evHostsFromRoster,
  _evRollupRating,
  missedIt,
  onRoster,
  rateOf,
  rlOf,
  type Tone,
  toneFor,
  ZV_RATE_LABEL,
} from '../../shared/evening/ratings.ts';
import { companyOnFile, personOnFile } from '../guests.ts';
import { markOne } from '../marking.ts';
import type { FoundEvent } from '../door.ts';

declare module '#book/notes/shared/note.ts' {
  interface Note {
    /** The tone that the check-in gave it last; one that differs from it was set by the user. */
    ciTone?: Tone;
    eventId?: string;
  }
}

/** The one writer of these notes: each is written anew in its place, but for a tone that the user has set. */
export async function _ciUpsertNote(
  app: App,
  entityType: string,
  entityId: string,
  key: string,
  text: string,
  tone: Tone,
  kind = 'event_checkin',
): Promise<'created' | 'updated' | 'same' | ''> {
  try {
    const known = app.store.get('note', key);
    if (!known) {
      const note: Partial<Note> = { id: key, text, system: true, kind, ciTone: tone, ...(tone && { toneOverride: tone }) };
      return (await app.use(notes).addNoteToEntity(entityType, entityId, note)) ? 'created' : '';
    }
    const isUsers = (known.toneOverride ?? '') !== (known.ciTone ?? '');
    const changes: { text?: string; ciTone?: Tone; toneOverride?: Exclude<Tone, ''> | undefined } = {
      ...(known.text !== text && { text }),
      ...(!isUsers && (known.ciTone ?? '') !== tone && { ciTone: tone, toneOverride: tone || undefined }),
    };
    if (!Object.keys(changes).length) return 'same';
    return (await app.store.patch('note', key, changes as Partial<Note>)) ? 'updated' : '';
  } catch (error) {
    app.log(`[event-checkin] a note was not written: ${String(error)}`);
    return '';
  }
}

const safe = (id: string): string => id.replace(/[^\w-]/g, '');
const mostNamed = 40;

function line(lead: Lead): string {
  const ratings = rlOf(lead).map(({ rating, by }) => `${ZV_RATE_LABEL[rating] ?? rating} (${by || 'a host'})`);
  const said = (lead.eventNoteList ?? []).map(({ text, byName }) => `\n      “${text.trim()}” — ${byName || 'a host'}`);
  const head = `  • ${displayName('lead', lead)}${lead.company ? ` — ${lead.company}` : ''}${lead.walkIn ? ' [walk-in]' : ''}`;
  return `${head}${ratings.length ? ` — ${ratings.join(', ')}` : ''}${said.join('')}`;
}

export function group(label: string, leads: readonly Lead[]): string {
  if (!leads.length) return '';
  const more = leads.length > mostNamed ? [`  …and ${leads.length - mostNamed} more`] : [];
  return `\n${label} (${leads.length})\n${[...leads.slice(0, mostNamed).map(line), ...more].join('\n')}\n`;
}

export const summaryKey = (eventId: string): string => `Note-evsum-${safe(eventId)}`;

/** The event's own note about its evening, counted from the leads as they stand. */
export async function writeSummaryNote(app: App, { rec, type }: FoundEvent): Promise<unknown> {
  const leads = (await app.store.find('lead', { eventId: rec.id })).filter(onRoster);
  const { attended, registered, turnoutPct, quality, score, grade, walkIns } = _evAttendanceStats(leads);
  const { hosts } = _evHostsFromRoster(app.loadConfig(), leads);
  const facts = [
    `${attended} of ${counted(registered, 'registered guest')} came (${turnoutPct}% turnout)`,
    walkIns ? counted(walkIns, 'walk-in') : '',
    quality === null ? '' : `lead quality ${quality} of 100`,
    score === null ? '' : `score ${score} of 100 (${grade})`,
  ];
  const came = leads.filter((lead) => lead.attended === true);
  const text = `${firstText(rec, 'name', 'title') || 'The event'}: ${facts.filter(Boolean).join(' · ')}
Hosts: ${hosts.map(({ name }) => name).join(', ')}
${group('Came', came)}${group('Did not come', leads.filter(missedIt))}${group(
    'Not marked',
    leads.filter((lead) => !came.includes(lead) && !missedIt(lead)),
  )}`;
  return _ciUpsertNote(app, type, rec.id, summaryKey(rec.id), text.trim(), '');
}

async function leadOf(app: App, { rec }: FoundEvent, token: string, person: CheckinPerson): Promise<Lead | undefined> {
  const { store } = app;
  const regId = `${token}:${person.id}`;
  const [known] = await store.find('lead', { eventRegId: regId });
  const own = known ?? store.get('lead', person.id);
  if (own) return own.eventId === rec.id ? own : undefined;
  if (!person.walkIn || store.get('lead_tombstone', regId)) return undefined;
  const guests = person.email ? await store.find('lead', { eventId: rec.id }) : [];
  const byHand = guests.find((guest) => comparable(guest.email) === comparable(person.email) && !areOthers(guest, person));
  // Who waited for a seat, or had given theirs up, and came all the same was a guest. The page counts them at the door already.
  const seat = { status: 'registered', registered: true, walkIn: true };
  if (byHand) return onRoster(byHand) ? byHand : ((await store.patch('lead', byHand.id, seat, { actor: 'zone' })) ?? byHand);
  const { name, email } = person;
  const onFile = await personOnFile(app, person);
  const company = person.company || companyOnFile(app, onFile.companyId);
  const fields = { name, email, company, ...seat, ...onFile, registeredAt: new Date(app.now()).toISOString() };
  return store.put('lead', { id: newId('Lead-'), source: 'event', eventId: rec.id, eventRegId: regId, ...fields }, { actor: 'system' });
}

async function applyOne(app: App, event: FoundEvent, token: string, person: CheckinPerson): Promise<void> {
  const lead = await leadOf(app, event, token, person);
  if (!lead) return;
  const said = person.notes.filter(({ text }) => text);
  const { attended, ratings } = person;
  const fields: Partial<Lead> = {
    eventRatingList: ratings.map(({ rating, byName: by, byEmail: email }) => ({ rating, by, email })),
    eventNoteList: said.map(({ text, byName, byEmail }) => ({ text, byName, byEmail })),
    checkinMark: attended,
    ...(person.markedBy && { attendanceMarkedBy: person.markedBy }),
  };
  await app.store.patch('lead', lead.id, fields, { onlyChanges: true });
  // A mark that was changed in the app since it came stays, until a host marks anew.
  if (attended !== (lead.checkinMark ?? null) && attended !== (lead.attended ?? null))
    await markOne(app, event.rec, lead, attended === null ? 'clear' : attended ? 'attended' : 'noshow');

  const contact = app.store.get('contact', lead.contactId ?? '');
  const [type, id] = contact ? ['contact', contact.id] : ['lead', lead.id];
  for (const note of person.notes) {
    const key = `Note-evci-${safe(token).slice(0, 12)}-${safe(person.id)}-${safe(note.by)}`;
    const tone = toneFor(attended, rateOf(ratings, note), _evRollupRating(ratings));
    if (note.text) await _ciUpsertNote(app, type, id, key, `${note.text} — ${note.byName || 'a host'}`, tone);
    else if (app.store.get('note', key)) await app.store.remove('note', key);
  }
}

export async function applyCheckins(app: App, event: FoundEvent, token: string, people: readonly CheckinPerson[]): Promise<void> {
  for (const person of people) await applyOne(app, event, token, person);
  if (people.length) await writeSummaryNote(app, event);
}

/** Attendance that was set in the app changes the note that tells of it, where there is one. */
export async function attendanceChanged(app: App, event: FoundEvent): Promise<void> {
  if (app.store.get('note', summaryKey(event.rec.id))) await writeSummaryNote(app, event);
}
