/** Mail about an event to people on file, each greeted by name. */
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { ownName } from '#core/shared/self.ts';
import { greetedAs } from '#book/contacts/shared/called-name.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { text } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';

export interface Told {
  purpose: 'personal' | 'outreach';
  source: string;
  /** Where its guests are written to: the mail counts among those of the event. */
  eventId?: string;
  subject: string;
  lines(person: Contact): string[];
  /**
   * Notes somebody as written to before their mail goes, and as not where it didn't: when the app ends on the way, a second try
   * writes to the others alone.
   */
  note?(contactId: string, isTold: boolean): Promise<unknown>;
}

/** The list with somebody in it once, or without them. */
export function listWith(ids: readonly string[] = [], id: string, isIn: boolean): string[] {
  const others = ids.filter((one) => one !== id);
  return isIn ? [...others, id] : others;
}

/** Writes to people one by one; gives who got it, and who didn't and why. */
export async function writeToPeople(
  app: App,
  ids: readonly string[],
  { purpose, source, eventId, subject, lines, note }: Told,
): Promise<{ sent: string[]; missed: string[] }> {
  const [sent, missed]: [string[], string[]] = [[], []];
  for (const contactId of new Set(ids)) {
    const person = app.store.get('contact', contactId);
    const name = (person && personName(person)) || 'Somebody';
    const to = text(person?.email);
    if (!person || !to) {
      missed.push(`${name} (no email address)`);
      continue;
    }
    const body = [`Hi ${greetedAs(person) || 'there'},`, ...lines(person), ownName(app.loadConfig())].join('\n\n');
    await note?.(contactId, true);
    const answered = await app
      .api(sendEmail, { purpose, to: [to], subject, text: body, contactId, contactEmail: to, kind: 'oneoff', source, eventId })
      .catch((error: unknown) => ({ ok: false as const, error: reasonOf(error) }));
    if (answered.ok) sent.push(name);
    else {
      missed.push(`${name} (${answered.error})`);
      await note?.(contactId, false);
    }
  }
  return { sent, missed };
}
