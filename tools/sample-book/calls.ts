import '#book/memory/shared/transcript.ts';
import '#day/meetings/shared/detected.ts';
import type { Client, Entry } from './book.ts';
import type { Calendar } from './calendar.ts';

/** Recorded calls: one that was read, one that still waits for the speech-to-text; and the meetings that were noticed lately. */
export function* makeCalls(clients: Client[], calendar: Calendar): Generator<Entry> {
  const [first, second] = clients;
  const person = first?.people[0];
  if (!first || !second || !person) return;
  const { id: companyId, companyName = '' } = first.company;
  const name = person.name ?? [person.firstName, person.lastName].join(' ');
  const at = calendar.past(-1, 10, 32);
  const said = [
    'Good morning. You wanted to talk about the second hall.',
    'Yes. We open it in May, and nobody should have to check the rooms at night.',
    'Then eight sensors will do. I send you the price today.',
    'Please do. Our director signs on Thursday.',
  ];
  const segments = said.map((text, line) => ({
    from: line * 9000,
    to: line * 9000 + 8000,
    at: `00:00:${String(line * 9).padStart(2, '0')},000`,
    text,
  }));
  yield {
    table: 'transcript',
    record: {
      id: 'Call-sample-1',
      title: `${companyName} — second hall`,
      companyId,
      company: companyName,
      participants: [{ name, side: 'them' }],
      status: 'done',
      durationMs: 28 * 60_000,
      segments,
      text: said.join(' '),
      summary: 'They open a second hall in May and want its cold rooms watched from the first day. Their director signs on Thursdays.',
      commitments: ['Send the price for eight sensors today'],
      objections: ['The last alarm system called too often'],
      next_steps: ['Director signs on Thursday'],
      signals: ['Asked how soon the sensors can be there'],
      risks: [],
      endedAt: at,
      createdAt: at,
    },
  };
  const waiting = calendar.past(0, 9, 5);
  yield {
    table: 'transcript',
    record: {
      id: 'Call-sample-2',
      title: 'Call about the spring order',
      status: 'saved',
      durationMs: 11 * 60_000,
      endedAt: waiting,
      createdAt: waiting,
    },
  };
  const seen = { app: 'Microsoft Teams', participants: [], titles: [], seenAt: at, endedAt: at } as const;
  const roster = { seen: [{ name, contactId: person.id, hits: 12 }], samples: 12, lastAt: at };
  const startedAt = calendar.past(-1, 10, 4);
  const held = { title: 'Second hall', activityId: 'act-1', companyId, companyName, roster, state: 'logged' } as const;
  yield {
    table: 'detected_meeting',
    record: { id: 'Live-sample-1', windowTitle: 'Second hall | Microsoft Teams', startedAt, ...held, ...seen },
  };
}
