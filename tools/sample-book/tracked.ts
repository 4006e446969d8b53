import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Entry } from './book.ts';
import { randomOf } from './random.ts';

const dayMs = 86_400_000;
const subjects = [
  'Cold room sensors for {company}',
  '3 alarms that cost nothing',
  'Quick question, {name}?',
  'The quote for {company}',
  'Re: your visit',
  'RENEWAL offer for 2027',
];

/** The tracked mails of four months, with what their readers did. */
export function* makeTracked(people: readonly Contact[], now: Date): Generator<Entry> {
  for (const [at, { id, email, firstName = '', company = '' }] of people.slice(0, 120).entries()) {
    const random = randomOf('tracked', at);
    if (!email) continue;
    for (let sent = 0; sent < random.whole(1, 3); sent += 1) {
      const time = now.getTime() - random.whole(1, 120) * dayMs + random.whole(-8, 8) * 3_600_000;
      const subject = random.pick(subjects).replace('{company}', company).replace('{name}', firstName);
      const opened = random.chance(subject.includes('?') ? 0.55 : 0.4);
      const clicked = opened && random.chance(0.2);
      const isoAt = (after: number): string => new Date(time + after).toISOString();
      const isStep = random.chance(0.4);
      yield {
        table: 'email_track',
        record: {
          id: `track-${at + 1}-${sent + 1}`,
          toKey: email.toLowerCase(),
          subject,
          sentAt: isoAt(0),
          contactId: id,
          accountEmail: 'elin@northgate.example',
          openCount: opened ? random.whole(1, 4) : 0,
          ...(opened && { firstOpenAt: isoAt(5_400_000), lastOpenAt: isoAt(9_000_000) }),
          clickCount: clicked ? 1 : 0,
          ...(clicked && { firstClickAt: isoAt(5_460_000), lastClickAt: isoAt(5_460_000) }),
          ...(isStep && {
            sequenceId: 'sequence-1',
            sequenceName: 'Cold rooms, first contact',
            stepNum: random.pick([1, 3]),
            totalSteps: 3,
          }),
        },
      };
    }
  }
}
