import { firstAddress } from '#core/shared/header-addresses.ts';
import type { EmailSend } from '#mail/mailbox/shared/message.ts';

const plain = (address: unknown): string =>
  String(address ?? '')
    .trim()
    .toLowerCase();

/** The ids and addresses of contacts to whom a draft would come too late: a sequence writes to them, or their address is dead. */
export function staleDraftKeys(contacts: readonly object[]): Set<string> {
  const keys = new Set<string>();
  for (const contact of contacts) {
    const { id, email, status, currentSequence, sequence, Sequence } = contact as { readonly [field: string]: unknown };
    const isEnrolled = Boolean(currentSequence || sequence || Sequence);
    if (!isEnrolled && !plain(status).includes('undeliver')) continue;
    if (id) keys.add(`id:${String(id)}`);
    if (plain(email)) keys.add(`em:${plain(email)}`);
  }
  return keys;
}

export function isStaleDraft({ contactId, to, contactEmail }: EmailSend, keys: ReadonlySet<string>): boolean {
  return keys.has(`id:${contactId}`) || keys.has(`em:${firstAddress(String(to || contactEmail || ''))}`);
}
