import { firstAddress } from '#core/shared/header-addresses.ts';
import type { EmailSend } from '#mail/mailbox/shared/message.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';

const plain = (address: unknown): string =>
  String(address ?? '')
    .trim()
    .toLowerCase();

/** The ids and addresses of contacts to whom a draft would come too late: a sequence writes to them, or nobody may, as to who has left. */
export function staleDraftKeys(contacts: readonly object[]): Set<string> {
  const keys = new Set<string>();
  for (const contact of contacts) {
    const { id, email, currentSequence, sequence, Sequence } = contact as { readonly [field: string]: unknown };
    const isEnrolled = Boolean(currentSequence || sequence || Sequence);
    if (!isEnrolled && !_doNotContact(contact)) continue;
    if (id) keys.add(`id:${String(id)}`);
    if (plain(email)) keys.add(`em:${plain(email)}`);
  }
  return keys;
}

export function isStaleDraft({ contactId, to, contactEmail }: EmailSend, keys: ReadonlySet<string>): boolean {
  return keys.has(`id:${contactId}`) || keys.has(`em:${firstAddress(String(to || contactEmail || ''))}`);
}
