import { displayName } from '#book/records/shared/record-name.ts';
import type { Client, Row } from './book.ts';
import type { Calendar } from './calendar.ts';

/** Two pages that the seller clipped: one of a customer's, and one that is filed nowhere yet. */
export function* makeClips([first]: readonly Client[], calendar: Calendar): Generator<Row> {
  if (!first) return;
  const { company, people } = first;
  yield {
    table: 'clip',
    record: {
      id: 'clip-sample-1',
      url: `${company.companyUrl ?? 'https://news.example'}/news/second-plant`,
      title: 'A second plant opens in spring',
      capturedAt: calendar.at(-2, 10, 12),
      companyId: company.id,
      summary:
        'The second plant gets four cold rooms and a dock for eight trucks. It opens in spring, and the night shift moves there first.',
      signals: ['Second plant', 'Hiring for the night shift'],
      people: [
        ...people
          .slice(0, 1)
          .map((person) => ({ name: displayName('contact', person), title: person.jobTitle ?? '', contactId: person.id })),
        { name: 'Greta Lindholm', title: 'Plant manager, second site' },
      ],
    },
  };
  yield {
    table: 'clip',
    record: {
      id: 'clip-sample-2',
      url: 'https://coldchain.example/articles/audits',
      title: 'Auditors now ask for the whole night',
      capturedAt: calendar.at(-5, 16, 40),
      summary: 'From January an audit wants a reading every fifteen minutes, without gaps. Paper logs no longer count.',
      signals: ['New rule from January'],
      people: [
        { name: 'Oskar Brandt', title: 'Auditor' },
        { name: 'Ines Duarte', title: 'Author' },
      ],
    },
  };
}
