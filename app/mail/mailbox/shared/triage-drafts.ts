import type { AnyMail, EmailSend } from './message.ts';

/**
 * Tells which draft answers a received mail: the first that names it, or is a reply to its sender, whose address is
 * given in lower case. One pass over the rows serves every question; empty when there is none.
 */
export function makeDraftFor(sends: readonly (EmailSend | null | undefined)[]): (emailId: string | undefined, sender: string) => string {
  const byMail = new Map<string | undefined, number>();
  const byAddress = new Map<string, number>();
  for (const [at, row] of sends.entries()) {
    if (!row || row.status === 'sent' || row.status === 'scheduled') continue;
    const address = String(row.to || row.contactEmail || '').toLowerCase();
    if (!byMail.has(row.inReplyToEmailId)) byMail.set(row.inReplyToEmailId, at);
    if (row.kind === 'reply' && !byAddress.has(address)) byAddress.set(address, at);
  }
  return (emailId, sender) => sends[Math.min(byMail.get(emailId) ?? Infinity, byAddress.get(sender) ?? Infinity)]?.id ?? '';
}

type Thread = Required<Pick<AnyMail, 'inReplyToEmailId' | 'inReplyTo' | 'references' | 'accountEmail'>>;
/** What keeps a draft in the thread of the mail that it answers, and has it leave from the mailbox which that came to. */
export function answering({ id, messageId = '', references = '', accountEmail = '' }: AnyMail): Thread {
  return { inReplyToEmailId: id, inReplyTo: messageId, references: `${references} ${messageId}`.trim(), accountEmail };
}
