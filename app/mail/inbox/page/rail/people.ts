/** The people of a conversation in the rail, and what can be done about each. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, iconButton, type MenuEntry, openMenu, row, select } from '#core/page/kit.ts';
import { moveContact } from '#book/contacts/shared/people-routes.ts';
import { _personNameStrip } from '#book/contacts/shared/person-name.ts';
import { numberIn } from '#book/records/shared/phone-number.ts';
import { phonesIn } from '#mail/capture/shared/person-in-text.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { unmatchedKey } from '#mail/mailbox/shared/inbox-lists.ts';
import { ownWordsOf } from '#mail/mailbox/shared/reading/segments.ts';
import { sequenceLabel, sequenceList } from '#outreach/sequences/shared/sequence.ts';
import { _phoneCandidates, _phoneNormalize } from '#outreach/texts/shared/phone.ts';
import { addToRoster } from '#team/organization/shared/routes.ts';
import { isAccountKey } from '../../shared/bucket.ts';
import { addContact, readMessage } from '../../shared/routes.ts';
import { _msgvIsRobot, _zvBareAddr, domainOf } from '../../shared/turns/names.ts';
import { accountBeside, messagesOf, openAccount, standsUnder } from '../conversation/context.ts';
import { firmBeside } from '../conversation/firm.ts';
import { _mailCounterparty, _zvOrgOfDomain, _zvPrettyLocal, accountOfDomain, isOwnDomain, photoOf } from '../conversation/identity.ts';
import { _inboxPeopleFromMsgs, _zvEnrichPeople, personName, type ThreadPerson } from '../conversation/people.ts';
import { openPop } from '../conversation/places.ts';
import { inbox } from '../state.ts';

const standings: Record<string, string> = { 'opt-out': 'Opted out', inactive: 'Left the company' };

/** The one button that a person's row offers first: to the team for a colleague, to the contacts for anybody new. */
function offerFor({ email, jobTitle, inDb }: ThreadPerson, name: string): Html | false {
  const { contactId, team } = inbox._zvPeopleInfo[email] ?? {};
  const account = accountBeside();
  if (isOwnDomain(domainOf(email))) {
    const press = call('_inboxAddToTeam', email, name, account, element);
    return Boolean(account && !team) && button({ label: '+ team', small: true, press });
  }
  const press = call('_inboxAddContact', email, name, accountOfDomain(domainOf(email)) || account, element, jobTitle);
  return (
    !contactId && !inDb && !_msgvIsRobot(email) && iconButton({ label: `Add ${name} as a contact`, icon: 'useradd', small: true, press })
  );
}

function personRow(person: ThreadPerson): Html {
  const { email, jobTitle } = person;
  const { title, contactId, leadId, status = '', team } = inbox._zvPeopleInfo[email] ?? {};
  const name = personName(person);
  const more = iconButton({
    label: `More about ${name}`,
    icon: 'more',
    small: true,
    press: call('_inboxPersonMenu', element, email, name),
  });
  return row({
    mark: avatar({ name, picture: photoOf(email) }),
    title: name,
    detail: standings[status] || title || jobTitle || (team ? 'Your team' : email),
    ...(contactId && { press: call('_entityOpenLinked', 'contact', contactId) }),
    ...(leadId && { press: call('_zvLeadOpen', 'lead', leadId), figure: 'Lead →' }),
    actions: html`<span class="rail-tools">${more}${offerFor(person, name)}</span>`,
    more: { title: leadId ? `Open the lead: ${name}` : email, 'data-person': email },
  });
}

export function _inboxPeopleColHtml(people: Record<string, ThreadPerson>): Html {
  const others = Object.values(people).filter(({ own }) => !own);
  return others.length ? html`${others.map(personRow)}` : empty({ text: 'Only you.' });
}

/** Asks the server again about somebody whose record has changed; the rail follows. */
function relearn(email: string): Promise<void> | undefined {
  delete inbox._zvPeopleInfoAt[email];
  return _zvEnrichPeople([email]);
}

async function moveHere(email: string, contactId: string): Promise<void> {
  const answer = await ask(moveContact, { contactId, toCompanyId: openAccount() });
  on.showToast(
    answer.ok
      ? { kind: 'success', title: `Moved to ${answer.company.name}` }
      : { kind: 'error', title: 'Could not move', msg: answer.error },
  );
  await relearn(email);
}

/**
 * Whether a contact may be moved to the account whose mail is open: their domain belongs there, and neither account stands
 * above the other. `people` are those of the thread at the contact's domain, `homeId` is the account that the domain is filed under.
 */
export function _zvMoveHereOk(people: readonly { email: string }[], homeId: string, contactAccountId: string, openKey: string): boolean {
  if (!isAccountKey(openKey)) return false;
  const belongs =
    homeId === openKey ||
    people.some(({ email }) => {
      const { contactId, companyId } = inbox._zvPeopleInfo[email] ?? {};
      return Boolean(contactId) && companyId === openKey;
    });
  return belongs && !standsUnder(openKey, contactAccountId) && !standsUnder(contactAccountId, openKey);
}

function mayMoveHere(email: string): boolean {
  const [domain, filedUnder = ''] = [domainOf(email), inbox._zvPeopleInfo[email]?.companyId];
  const colleagues = Object.values(_inboxPeopleFromMsgs(messagesOf(inbox._inboxCurThreadHash))).filter(
    (one) => domainOf(one.email) === domain,
  );
  const isElsewhere = openAccount() !== '' && filedUnder !== openAccount();
  return isElsewhere && _zvMoveHereOk(colleagues, accountOfDomain(domain), filedUnder, openAccount());
}

/** The numbers in somebody's own mails, most of them in signatures, that their record lacks. */
function newNumbersOf(email: string): string[] {
  const own = messagesOf(inbox._inboxCurThreadHash).filter(({ dir, from }) => dir === 'in' && _zvBareAddr(from) === email);
  const { phone, otherPhones = [] } = inbox._zvPeopleInfo[email] ?? {};
  const text = own.map(({ body = '' }) => ownWordsOf(body)).join('\n');
  const abroad = phonesIn(text).filter((number) => !_phoneNormalize(number));
  const found = [..._phoneCandidates(text).flatMap(({ display, fax }) => (fax ? [] : display)), ...abroad];
  return found.filter((number) => ![phone, ...otherPhones].some((known) => numberIn(number)?.(known)));
}

export function _inboxPersonMenu(anchor: HTMLElement, email: string, name: string): void {
  const { contactId = '', status } = inbox._zvPeopleInfo[email] ?? {};
  const org = isFreeMail(domainOf(email)) ? '' : _zvOrgOfDomain(domainOf(email));
  const entries: MenuEntry[] = [
    { label: 'Write an email', icon: 'mail', run: () => on._inboxComposeTo(email) },
    { label: 'Find on LinkedIn', icon: 'search', run: () => _zvLinkedInFind(name, org, 'person') },
  ];
  const [numbers, companyId] = [newNumbersOf(email), accountBeside()];
  // A colleague whom everybody knows may still be new to this account.
  const account = isOwnDomain(domainOf(email)) && accountBeside();
  if (account) entries.push({ label: 'Add to the account team', icon: 'useradd', run: () => _inboxAddToTeam(email, name, account) });
  if (numbers.length && (contactId || companyId))
    entries.push({ label: 'Keep a phone number…', icon: 'phone', run: () => on._phonesOpen({ numbers, from: email, companyId }) });
  if (contactId) entries.push({ label: 'Rename…', icon: 'pencil', run: () => on._inboxRenameContact(contactId, name) });
  if (contactId && mayMoveHere(email)) entries.push({ label: 'Move to this account', icon: 'move', run: () => moveHere(email, contactId) });
  if (contactId && on._zvUiMode() !== 'life')
    entries.push({ label: 'Enroll in a sequence…', icon: 'steps', run: () => offerSequences(anchor, contactId, name) });
  if (contactId && status !== 'opt-out')
    entries.push('line', { label: 'Opt out', icon: 'ban', danger: true, run: () => on._inboxOptOut(email).then(() => relearn(email)) });
  openMenu(anchor, entries, name, 'end');
}

/** Mail that no account had goes to that of a new contact. The conversation that is being read stays open there. */
async function followHome(readId: string): Promise<void> {
  const answer = await ask(readMessage, { id: readId });
  if (answer.ok && isAccountKey(answer.message.companyId ?? '')) await on._inboxShowConversation(readId);
}

export async function _inboxAddContact(
  email: string,
  name: string,
  companyId: string,
  pressed?: HTMLButtonElement,
  jobTitle = '',
): Promise<boolean> {
  if (pressed) pressed.disabled = true;
  const readId = inbox._inboxCurKey === unmatchedKey && messagesOf(inbox._inboxCurThreadHash).at(-1)?.id;
  const firm = firmBeside(email, messagesOf(inbox._inboxCurThreadHash));
  const answer = await ask(addContact, { email, name, companyId, jobTitle, company: firm, mode: on._zvUiMode() });
  if (!answer.ok) {
    if (pressed) pressed.disabled = false;
    on.showToast({ kind: 'error', title: 'Could not add the contact', msg: answer.error });
    return false;
  }
  pressed?.replaceChildren('✓');
  const { company } = answer.contact;
  const msg = `${name || email}${company && ` — filed under ${company}`}`;
  on.showToast({ kind: 'success', title: answer.already ? 'Already a contact' : 'Contact added', msg });
  if (readId) await followHome(readId);
  await relearn(email);
  return true;
}

/** Adds a colleague to the organization and to the account's team. The button says so at once, and goes back when it fails. */
export function _inboxAddToTeam(email: string, given: string, companyId: string, pressed?: HTMLButtonElement): void {
  if (!companyId) return;
  const name = given.trim() || _zvPrettyLocal(email);
  const show = (isAdded: boolean): void => {
    if (!pressed) return;
    Object.assign(pressed, { textContent: isAdded ? '✓ team' : '+ team', disabled: isAdded });
    pressed.classList.toggle('rail-done', isAdded);
  };
  show(true);
  void ask(addToRoster, { name, email, role: 'Internal', secret: on._ownerGetSecret() });
  const member = { name, email, role: 'Internal', source: 'people-on-email' };
  void on._accountTeamSaveOp('company', companyId, { op: 'add', member }, (answer) => {
    const isAdded = answer?.ok === true;
    (inbox._zvPeopleInfo[email] ??= {}).team = isAdded;
    show(isAdded);
    on.showToast(
      isAdded
        ? { kind: 'success', title: 'Added to team & org', msg: name }
        : { kind: 'error', title: answer?.error || 'Could not add to team' },
    );
  });
}

async function offerSequences(anchor: Element, contactId: string, name: string): Promise<void> {
  const answer = await ask(sequenceList, { toEnroll: '1' });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not load the sequences', msg: answer.error });
  if (!answer.sequences.length)
    return void on.showToast({ kind: 'info', title: 'No sequences yet', msg: 'Make one under Sequences first.' });
  const choices = answer.sequences.map((sequence) => ({ value: sequence.id, label: sequenceLabel(sequence) }));
  const form = html`<h3>Enroll ${name}</h3>${select({ label: 'Sequence', choices, more: { id: 'zvEnrollSeq' } })}
    <p class="rail-note">${button({ label: 'Enroll', kind: 'primary', small: true, press: call('_inboxEnrollGo', contactId, element) })}</p>`;
  if (anchor.isConnected) openPop('zvEnrollPop', anchor, `Enroll ${name}`, form);
}

/** Offers the sequences for whom a conversation is with. */
export async function _inboxEnrollThread(hash: string, anchor: HTMLElement): Promise<void> {
  const email = messagesOf(hash).map(_mailCounterparty).findLast(Boolean) ?? '';
  await _zvEnrichPeople([email]);
  const { contactId, name } = inbox._zvPeopleInfo[email] ?? {};
  if (contactId) return offerSequences(anchor, contactId, name || email);
  on.showToast({ kind: 'warning', title: 'Only a contact can be enrolled', msg: email && `Add ${email} under People first.` });
}

/** Offers the lists that a person can go on. */
export async function _inboxToList({ email, name }: { email: string; name: string }): Promise<void> {
  await _zvEnrichPeople([email]);
  const { contactId, name: filed } = inbox._zvPeopleInfo[email] ?? {};
  if (contactId) await on._zvAddToList('contact', [contactId], filed || name);
  else on.showToast({ kind: 'warning', title: 'Only a contact can go on a list', msg: `Add ${email} under People first.` });
}

/** The last search for a person, which the web may do better. */
export let _zvLiLast = { name: '', org: '' };

function search(site: string, query: Record<string, string>): void {
  window.open(`${site}?${new URLSearchParams(query)}`, '_blank', 'noopener');
}
const searchWeb = (q: string): void => search('https://www.google.com/search', { q });

export function _zvLinkedInFind(given: string, firm = '', kind: 'person' | 'company' = 'person'): void {
  // No profile bears the department or the degree that mail programs put behind a name.
  const [name, org] = [kind === 'person' ? _personNameStrip(given) : given.trim(), firm.trim()];
  if (!name) return;
  if (kind === 'company') return searchWeb(`"${name}" site:linkedin.com/company`);
  _zvLiLast = { name, org };
  search('https://www.linkedin.com/search/results/people/', { keywords: `${name} ${org}`.trim() });
  const narrowed = org ? `Searching name + "${org}".` : 'Name only — no company on this record to narrow it.';
  on.showToast({
    title: `LinkedIn people search: ${name}`,
    msg: `${narrowed} Not there? A web search reaches profiles LinkedIn hides from search.`,
    duration: 8000,
    actionLabel: 'Try a web search',
    onclickJs: call('_zvLinkedInFindWeb'),
  });
}

export function _zvLinkedInFindWeb(): void {
  const { name, org } = _zvLiLast;
  if (name) searchWeb([`"${name}"`, org, 'site:linkedin.com/in'].filter(Boolean).join(' '));
}
