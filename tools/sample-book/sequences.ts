import type { Entry } from './book.ts';

const dayMs = 86_400_000;
const name = 'Cold rooms, first contact';
const steps = [
  { stepNum: 1, followupId: 'template-1', followupName: 'First hello' },
  { stepNum: 2, followupId: '', channel: 'linkedin', liKind: 'connect', waitDays: 2 },
  { stepNum: 3, followupId: 'template-2', followupName: 'After the quote' },
];
const quoteSteps = [
  { stepNum: 1, followupId: 'template-2' },
  { stepNum: 2, followupId: '', channel: 'text', textBody: 'Hi {{FirstName}}, did the quote reach you? Glad to call.' },
];

/** Two sequences, and the first people of the book part-way through the first; one of them has answered. Nothing falls due on the book's first day. */
export function* makeSequences(enrolled: number, now: Date): Generator<Entry> {
  const saved = steps.map(({ followupName: _name, ...step }) => step);
  yield { table: 'sequence', record: { id: 'sequence-1', name, description: 'For whoever stores food', delayDays: 4, steps: saved } };
  yield { table: 'sequence', record: { id: 'sequence-2', name: 'Open quotes', delayDays: 7, steps: quoteSteps } };
  for (let person = 1; person <= enrolled; person += 1) {
    for (const { waitDays: _wait, ...step } of steps) {
      const days = step.stepNum === 1 ? -2 : step.stepNum - 1 + (person % 5);
      const dueAt = new Date(now.getTime() + days * dayMs + (person % 400) * 190_000).toISOString();
      const state =
        days < 0 ? { status: 'sent', sentAt: dueAt } : person === 3 ? { status: 'paused', pauseReason: 'replied' } : { status: 'pending' };
      const run = { contactId: `contact-${person}`, sequenceId: 'sequence-1', sequenceName: name, totalSteps: steps.length };
      yield { table: 'scheduled_email', record: { id: `scheduled-${person}-${step.stepNum}`, ...run, ...step, dueAt, ...state } };
    }
  }
}
