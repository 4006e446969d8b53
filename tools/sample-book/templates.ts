import type { Entry } from './book.ts';

const paragraphs = (...lines: string[]): string => lines.map((line) => `<p>${line}</p>`).join('');

const templates = [
  {
    name: 'First hello',
    description: 'To somebody who has not heard of us',
    subject: 'Cold rooms at {{Company}}',
    body: paragraphs(
      'Hello {{FirstName}},',
      'We watch the temperature of cold rooms and trucks, and call somebody before the goods are lost.',
      'Would twenty minutes next week suit you?',
      '{{signature}}',
    ),
  },
  {
    name: 'After the quote',
    description: 'A week after it went out',
    subject: 'Your quote, {{FirstName}}',
    body: paragraphs('Hello {{FirstName}},', 'Did the quote answer everything? I am glad to go through it line by line.', '{{signature}}'),
  },
  {
    name: 'Come by our stand',
    subject: 'See you at the fair?',
    body: paragraphs('Hello {{FirstName}},', 'We are at stand 14 on both days. Bring a probe that you distrust, and we calibrate it.'),
    eventId: 'event-seattle-fair',
    eventName: 'Seattle fair',
  },
];

/** The user's library of mail templates. */
export function* makeTemplates(): Generator<Entry> {
  for (const [at, template] of templates.entries())
    yield { table: 'followup', record: { id: `template-${at + 1}`, mode: 'template', ...template } };
}
