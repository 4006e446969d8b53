import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { Client, Entry } from './book.ts';
import type { Calendar } from './calendar.ts';
import { threadMails } from './mails.ts';

/** Who comes, and who waits for a seat. */
function* guestsOf(eventId: string, clients: Client[], calendar: Calendar): Generator<Entry> {
  const people = clients.slice(2, 7).flatMap(({ company, people: [person] }) => (person ? [{ company, person }] : []));
  for (const [at, { company, person }] of people.entries()) {
    const isWaiting = at === people.length - 1;
    yield {
      table: 'lead',
      record: {
        id: `guest-${at + 1}`,
        name: `${person.firstName} ${person.lastName}`,
        email: person.email,
        company: company.companyName,
        companyId: company.id,
        contactId: person.id,
        source: 'event',
        eventId,
        status: isWaiting ? 'waitlist' : 'registered',
        registered: !isWaiting,
        registeredAt: calendar.past(at - 6, 10, 15),
        createdAt: calendar.past(at - 6, 10, 15),
      } as AnyRecord,
    };
  }
}

/** An evening that is over: its guests are to be marked, and some of those who were invited only clicked. */
function* makePastEvent(clients: Client[], calendar: Calendar): Generator<Entry> {
  const [id, name] = ['event-past', 'Open hall evening'];
  const sequences = { inviteSeqId: 'Invites', followupSeqId: 'Follow-up', noShowSeqId: 'No-show' };
  const ids = Object.fromEntries(Object.entries(sequences).map(([field, word]) => [field, `event-past-${word.toLowerCase()}`]));
  const date = calendar.day(-3);
  const record = { id, name, date, time: '6:00 PM CET', location: 'Our showroom', event_type: 'announcement', ...ids };
  yield { table: tableName('marketing_event'), record };
  for (const [field, word] of Object.entries(sequences)) {
    const steps = [{ stepNum: 1, followupId: 'template-1' }];
    const own = { source: 'event', eventId: id, postEvent: field !== 'inviteSeqId' };
    yield { table: 'sequence', record: { id: ids[field]!, name: `${name} ${word}`, delayDays: 3, steps, ...own } };
  }
  const people = clients.slice(8, 18).flatMap(({ company, people: [person] }) => (person ? [{ company, person }] : []));
  for (const [at, { company, person }] of people.entries()) {
    const { id: contactId, email = '', firstName, lastName } = person;
    const [trackId, sentAt] = [`event-past-track-${at}`, calendar.past(-12, 9, at)];
    const about = { contactId, sequenceId: ids['inviteSeqId']!, subject: `You’re invited: ${name}`, sentAt };
    const whose = { email, to: email, contactEmail: email, contactName: `${firstName} ${lastName}`, companyId: company.id };
    const step = { kind: 'sequence', sequenceName: `${name} Invites`, stepNum: 1, totalSteps: 1 };
    yield {
      table: 'email_send',
      record: { id: `event-past-invite-${at}`, status: 'sent', ...whose, ...step, trackId, eventId: id, ...about },
    };
    const [readAt, hasClicked] = [calendar.past(-11, 9, at), at % 3 === 2];
    const opens = { openCount: at % 3, ...(at % 3 && { firstOpenAt: readAt, lastOpenAt: readAt }) };
    const clicks = { clickCount: Number(hasClicked), ...(hasClicked && { firstClickAt: readAt, lastClickAt: readAt }) };
    yield { table: 'email_track', record: { id: trackId, toKey: email.toLowerCase(), ...opens, ...clicks, ...about } };
    if (at > 4) continue;
    const guest = { name: `${firstName} ${lastName}`, email, company: company.companyName, companyId: company.id, contactId };
    const state = { source: 'event', eventId: id, status: 'registered', registered: true };
    const registeredAt = calendar.past(-10, 10, at);
    yield { table: 'lead', record: { id: `guest-past-${at}`, ...guest, ...state, registeredAt, createdAt: registeredAt } as AnyRecord };
  }
}

const said = {
  notes: ['Opens a second hall in spring, and wants a quote by then.', 'Came for the coffee, stayed for the loggers.'],
  comments: ['The demo was the best part.', 'A bit loud at the back.'],
};

/** An evening whose hosts marked and rated their guests, who answered how it was. */
function* makeRatedEvent(clients: Client[], calendar: Calendar): Generator<Entry> {
  const eventId = 'event-rated';
  const [mara, jonas] = [
    { by: 'Mara Lindqvist', email: 'mara@quorvel.example' },
    { by: 'Jonas Okafor', email: 'jonas@quorvel.example' },
  ];
  const record = {
    id: eventId,
    name: 'Cold room supper',
    date: calendar.day(-20),
    time: '6:30 PM CET',
    location: 'Our showroom',
    costTotal: 640,
  };
  yield { table: tableName('marketing_event'), record: { ...record, event_type: 'announcement' } };
  const ratings = [['hot', 'hot'], ['warm'], ['hot', 'ice'], ['warm', 'warm'], [], ['ice'], [], []];
  const people = clients.slice(20, 28).flatMap(({ company, people: [person] }) => (person ? [{ company, person }] : []));
  for (const [at, { company, person }] of people.entries()) {
    const { id: contactId, email = '', firstName, lastName } = person;
    const [came, note, comment] = [at < 6, said.notes[at], said.comments[at]];
    const guest = {
      id: `guest-rated-${at}`,
      name: `${firstName} ${lastName}`,
      email,
      company: company.companyName,
      companyId: company.id,
      contactId,
      source: 'event',
      eventId,
      status: 'registered',
      registered: true,
      registeredAt: calendar.past(-30 + at, 10, 5),
      createdAt: calendar.past(-30 + at, 10, 5),
      attended: came,
      noShow: !came,
      eventRatingList: (ratings[at] ?? []).map((rating, host) => ({ rating, ...(host ? jonas : mara) })),
      ...(note && { eventNoteList: [{ text: note, byName: mara.by, byEmail: mara.email }] }),
    };
    yield { table: 'lead', record: guest as AnyRecord };
    if (!came || at > 3) continue;
    const answer = {
      id: `feedback-${at}`,
      eventId,
      contactId,
      email: email.toLowerCase(),
      name: guest.name,
      rating: 5 - (at % 2),
      again: 'yes',
    };
    yield { table: tableName('event_feedback'), record: { ...answer, ...(comment && { comment }), at: calendar.past(-19, 9, at) } };
  }
}

/** Events that the user keeps, and a mail that invites to a meeting by video. */
export function* makeEvents(clients: Client[], calendar: Calendar): Generator<Entry> {
  const table = tableName('marketing_event');
  const fair = {
    name: 'Cold Chain Fair',
    venue: 'Hall 4, Bergen',
    url: 'https://coldchainfair.example',
    days: 24,
    time: '09:00',
    until: '17:00',
  };
  const about = {
    address: 'Strandgaten 18, Bergen',
    description:
      'An hour and a half with those who keep food cold for a living. We open the new loggers, show what a month of data tells, and have coffee.\n\nBring a question from your own cold room.',
    capacity: '6',
  };
  const breakfast = { name: 'Sensor breakfast', venue: 'Our showroom', url: '', days: 9, time: '08:30', until: '10:00', ...about };
  for (const [at, { days, time, until, ...event }] of [breakfast, fair].entries()) {
    const date = calendar.day(days);
    const record = {
      id: `event-${at + 1}`,
      ...event,
      startsAt: `${date}T${time}`,
      endsAt: `${date}T${until}`,
      date,
      location: event.venue,
    };
    const invited = clients.slice(5, 13).flatMap(({ people }) => people.slice(0, 2).map(({ id }) => id));
    yield { table, record: { ...record, event_type: 'announcement', ...(at === 0 && { time: '8:30 AM CET', eventProspects: invited }) } };
  }
  for (const { company } of clients.slice(5, 9)) yield { link: ['event-1', company.id] };
  yield* guestsOf('event-1', clients, calendar);
  yield* makePastEvent(clients, calendar);
  yield* makeRatedEvent(clients, calendar);
  const [, client] = clients;
  const [host] = client?.people ?? [];
  if (!client || !host) return;
  const text = [
    'I would like to walk you through our new hall before you quote.',
    `When: ${calendar.day(2)} 14:00-14:45`,
    'Join: https://teams.microsoft.com/l/meetup-join/second-hall',
  ].join('\n');
  const thread = {
    subject: 'A look at the new hall',
    people: [{ id: host.id, name: `${host.firstName} ${host.lastName}`, email: host.email ?? '' }],
    companyId: client.company.id,
  };
  const turns = [{ from: thread.people[0]!, text, date: calendar.past(0, 8, 12) }];
  for (const record of threadMails('meeting', { ...thread, turns }, calendar)) yield { table: 'email', record };
}
