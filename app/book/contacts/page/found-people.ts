import { noAiYet } from '#ai/models/shared/ready.ts';
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, row } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { extractContacts, type FoundPerson } from '../shared/found-people.ts';

const shortest = 12;
/** A first and a last name. */
const looksNamed = /(?:^|[\s(>"'])\p{Lu}[\p{Ll}\p{M}'’-]+\s+\p{Lu}[\p{L}\p{M}'’-]+/u;

/** Looks for people in a note who are not on the account yet, and shows them one by one; `notify` says it too when there are none. False where it could not be read. */
export async function _autoExtractContactsFromNote(
  given: string,
  companyId: string,
  domain: string,
  options: { notify?: boolean; entityType?: string } = {},
): Promise<boolean> {
  const text = given.trim();
  const none = (): true => {
    if (options.notify) on.showToast({ kind: 'success', title: 'No new contacts found in this note' });
    return true;
  };
  if (text.length < shortest && !looksNamed.test(text)) return none();
  const answer = await ask(extractContacts, { text, companyId, domain, entityType: options.entityType || 'company' });
  if (!answer.ok) {
    // Whoever works without an AI and only wrote a note did not ask for this.
    if (options.notify || answer.error !== noAiYet.error)
      on.showToast({ kind: 'error', title: 'Contact scan failed', msg: answer.error || 'Could not scan note' });
    return false;
  }
  if (!answer.staged.length) return none();
  await review(answer.staged);
  return true;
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

/** Looks in an AI's text for people whom the account lacks; nothing when that failed or found nobody, which is said. */
export async function _foundPeopleIn(text: string, companyId: string, pressed: HTMLButtonElement): Promise<FoundPerson[] | undefined> {
  const done = atWork(pressed, 'Looking…');
  const answer = await ask(extractContacts, { text, companyId, domain: '', entityType: 'company' });
  done();
  if (answer.ok && answer.staged.length) return answer.staged;
  if (answer.ok) on.showToast({ kind: 'info', title: 'It names nobody new' });
  else on.showToast({ kind: 'error', title: 'Contact scan failed', msg: answer.error });
  return undefined;
}

/** Lists people who were found; `add` is the function of the list that shows one of them for review. */
export function _foundPeopleHtml(people: readonly FoundPerson[], add: '_aiaAddStaged' | '_ddRecAdd'): Html {
  const one = ({ record }: FoundPerson, at: number): Html =>
    row({
      title: displayName('contact', record) || 'Someone',
      detail: firstText(record, 'jobTitle', 'email'),
      actions: button({ label: '+ Add', small: true, press: call(add, at, element) }),
    });
  return html`${people.map(one)}`;
}

/** Shows a person of such a list for review. Their button waits until it is known what became of them. */
export function _foundPersonAdd(person: FoundPerson | undefined, pressed: HTMLButtonElement): void {
  if (!person) return;
  Object.assign(pressed, { disabled: true, textContent: '…' });
  on._ccmOpen(person.entityType, person.entityId, person.record, person.duplicates);
}
