import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { extractContacts } from '../shared/found-people.ts';

const shortest = 12;
/** A first and a last name. */
const looksNamed = /(?:^|[\s(>"'])[A-Z][a-z'’-]+\s+[A-Z][A-Za-z'’-]+/;

/** Looks for people in a note who are not on the account yet, and shows them one by one; `notify` says it too when there are none. */
export async function _autoExtractContactsFromNote(
  given: string,
  companyId: string,
  domain: string,
  options: { notify?: boolean; entityType?: string } = {},
): Promise<void> {
  const text = given.trim();
  if (text.length < shortest && !looksNamed.test(text)) return;
  const answer = await ask(extractContacts, { text, companyId, domain, entityType: options.entityType || 'company' });
  if (!answer.ok) {
    on.showToast({ kind: 'error', title: 'Contact scan failed', msg: answer.error || 'Could not scan note' });
    return;
  }
  const [first, ...others] = answer.staged;
  if (!first) {
    if (options.notify) on.showToast({ kind: 'success', title: 'No new contacts found in this note' });
    return;
  }
  on._ccmQueue.push(...others);
  await on._ccmOpen(first.entityType, first.entityId, first.record, first.duplicates);
}
