import { service, type Service } from '#core/server/feature.ts';
import type { Company } from '#book/companies/shared/company.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';

export interface TextStep {
  sch: ScheduledEmail;
  contact: Contact;
  company: Company | null;
  /** The message with its merge variables filled, as plain text. */
  fillVars(message: string): string | Promise<string>;
}
export type TextOutcome =
  | { status: 'sent' }
  | { status: 'deferred'; reason: string; dueAt: string }
  | { status: 'skipped' | 'error'; reason: string };

export interface TextSteps {
  /** Sends a text step that is due, if it may go now. The worker has claimed the row, and settles it by the answer. */
  runTextStep(step: TextStep): Promise<TextOutcome>;
}
export const textSteps: Service<TextSteps> = service('text steps of sequences');
