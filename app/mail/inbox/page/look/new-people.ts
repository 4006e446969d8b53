/** The people on an account's mail who are nobody's contact yet, offered one by one above the conversation. */
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep } from '#core/page/kept.ts';
import { button } from '#core/page/kit.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { keptList } from '../actions/favourites.ts';
import { openAccount } from '../conversation/context.ts';
import { _zvPrettyLocal, accountOfDomain } from '../conversation/identity.ts';
import type { ThreadPerson } from '../conversation/people.ts';
import { byId } from '../lists/frame.ts';
import { _inboxAddContact } from '../rail/people.ts';

const dismissedKey = 'zovira_people_dismissed';
/** The addresses that the user has said are nobody to add. */
export const _zvPeopleDismissed: Record<string, true> = Object.fromEntries(keptList(dismissedKey).map((email) => [String(email), true]));

const mostListed = 6;
const added = new Set<string>();

const offered = (companyId: string): ThreadPerson[] =>
  companyId ? on._zvInbANewPeople(companyId).filter(({ email }) => !added.has(email) && !_zvPeopleDismissed[email]) : [];

function personHtml({ email, name, jobTitle }: ThreadPerson): Html {
  const shown = name.trim() || _zvPrettyLocal(email);
  return html`<li><b>${shown}</b> <span class="muted" title="${email}">${email}</span>
    ${button({ label: '+ Add', small: true, press: call('_zvCol2AddPerson', email, shown, jobTitle, element), more: { title: 'Add as a contact' } })}
    ${button({ label: 'Dismiss', small: true, kind: 'quiet', press: call('_zvCol2Dismiss', email), more: { title: 'Not someone to add: stop offering this address' } })}</li>`;
}

/** Draws the strip for an account, and takes it away where nobody is new. */
export function drawNewPeople(companyId: string): void {
  const place = byId('zvNewPeople');
  if (!place) return;
  const people = offered(companyId);
  place.hidden = !people.length;
  const all = { title: 'Stop offering all of these addresses' };
  rewriteInto(
    'zvNewPeople',
    html`<p class="strong">${people.length === 1 ? 'Someone new on this mail' : `${people.length} new people on this mail`}</p>
      <ul>${people.slice(0, mostListed).map(personHtml)}${people.length > mostListed && html`<li class="muted">and ${people.length - mostListed} more in People</li>`}</ul>
      ${people.length > 1 && button({ label: 'Dismiss all', small: true, kind: 'quiet', press: call('_zvCol2DismissAll'), more: all })}`,
  );
}

export async function _zvCol2AddPerson(email: string, name: string, title: string, pressed?: HTMLButtonElement): Promise<void> {
  const account = openAccount();
  if (!account || !(await _inboxAddContact(email, name, accountOfDomain(domainOf(email)) || account, pressed, title))) return;
  added.add(email.toLowerCase());
  drawNewPeople(openAccount());
}

function dismiss(emails: readonly string[]): void {
  for (const email of emails) _zvPeopleDismissed[email.toLowerCase()] = true;
  // Another window may have dismissed others.
  keep(dismissedKey, JSON.stringify([...new Set([...keptList(dismissedKey), ...Object.keys(_zvPeopleDismissed)])]));
  // The badge of the People tile counts them no more.
  on._zvInbAScreens.run();
}

export const _zvCol2Dismiss = (email: string): void => dismiss([email]);
export const _zvCol2DismissAll = (): void => dismiss(offered(openAccount()).map(({ email }) => email));
