import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { counted } from '#core/shared/counted.ts';
import { extractContacts, type FoundPerson } from '../shared/found-people.ts';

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
  if (answer.staged.length) await review(answer.staged);
  else if (options.notify) on.showToast({ kind: 'success', title: 'No new contacts found in this note' });
}

async function review([first, ...others]: readonly FoundPerson[]): Promise<void> {
  if (!first) return;
  on._ccmQueue.push(...others);
  await on._ccmOpen(first.entityType, first.entityId, first.record, first.duplicates);
}

/** Shows the people who were found for an account one by one, each to be taken in or not. */
export async function _execFindOpen(company: string, staged: readonly FoundPerson[], webSearchUsed: boolean): Promise<void> {
  const how = webSearchUsed ? 'Found on the web: check each before you add them.' : 'Check each before you add them.';
  on.showToast({ kind: 'info', title: `${counted(staged.length, 'person', 'people')} at ${company || 'this account'}`, msg: how });
  await review(staged);
}
