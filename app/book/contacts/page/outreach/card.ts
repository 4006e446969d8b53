/** Where outreach stands: for a contact with their controls and next steps, for a company in counts over its people. */
import { ask } from '#core/page/ask.ts';
import { say, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, type Choice, empty, figure, icon, row, sectionHead, select } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { counted } from '#core/shared/counted.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { otherSenders } from '#mail/mailbox/shared/senders.ts';
import { enrollAddress } from '#outreach/sequences/shared/enrolment.ts';
import { scheduledEmails } from '#outreach/sequences/shared/queue-routes.ts';
import type { ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import { type Sequence, sequenceList } from '#outreach/sequences/shared/sequence.ts';
import { isOptedOut, isOutOfReach } from '../../shared/contact-status.ts';
import type { Contact } from '../../shared/contact.ts';
import { inTouch, isCallBooked, outreachGroups, sequenceOf, statusOf } from '../../shared/outreach.ts';
import { peopleOfAccount, readStanding } from '../card/contacts-card.ts';
import { addToDirectory } from '../card/directory.ts';
import { engage } from '../card/ticks.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** A contact's next steps, or a company's people; absent when they could not be read. */
    upcoming?: readonly ScheduledEmail[];
    outreachPeople?: readonly Contact[];
  }
}

const section = 'outreach';
/** The sequences as they were last read. */
export let _availableSequences: readonly Sequence[] = [];
let isUnread = false;
/** The people of the company whose card was drawn last, and the addresses ticked among them. */
let _lastCompanyContacts: readonly Contact[] = [];
let lastCompanyId = '';
export const selectedContactEmails: Set<string> = new Set();
/** How an enrolment goes, or what the last one came to; it outlasts the redraws that it causes. */
let outcome: { id: string; words: string; tone: 'ok' | 'soon'; isRunning?: boolean } | undefined;

const sequenceName = (reference: string): string => _availableSequences.find(({ id }) => id === reference)?.name ?? reference;

/** Reads them each time: one may have been made a moment ago. After a failure the earlier ones stay. */
export async function loadSequencesForEnroll(): Promise<void> {
  const answer = await ask(sequenceList, {});
  isUnread = !answer.ok;
  if (answer.ok) _availableSequences = answer.sequences;
}

function picker(id: string, label: string, first: string, choices: Choice[]): Html {
  return select({
    label,
    bare: true,
    value: typed(id),
    choices: [{ value: '', label: first }, ...choices],
    change: call('onContactCheckChange'),
    more: { id, title: label },
  });
}

export function renderSequenceDropdown(): Html {
  const sequences = _availableSequences.map(({ id: value, name, steps = [] }) => ({
    value,
    label: `${name || value}${steps.length ? ` (${counted(steps.length, 'step')})` : ''}`,
  }));
  return picker('companyEnrollSeq', 'Sequence', isUnread ? 'Error loading sequences' : '— select sequence —', sequences);
}

// What a company's people and a single contact can be enrolled in is one list.
export { loadSequencesForEnroll as loadCompanyEnrollSequences };

/** The picker of the mailbox that an enrolment is sent from. */
export function _ceFromAcctFill(): Html {
  const accounts = otherSenders(on._zvCfgCache ?? {}).map(({ email, name }) => ({
    value: email,
    label: `Send from: ${name ? `${name} - ` : ''}${email}`,
  }));
  return picker('companyEnrollFromAcct', 'Send this sequence from', 'Send from: Primary account', accounts);
}

function pickers(id: string): Html {
  const said = outcome?.id === id && outcome;
  return html`<div class="enrol-line">${renderSequenceDropdown()}${_ceFromAcctFill()}
      ${button({ label: 'Enroll', small: true, kind: 'line', disabled: true, press: call('enrollCompanyContacts'), more: { id: 'companyEnrollBtn' } })}</div>
    <p class="card-note"><span id="companyEnrollStatus" class="${said && `says ${said.tone}`}" role="status">${said && said.words}</span></p>`;
}

/** The open contact, or the people of the open company. */
function everybody(): readonly Contact[] {
  const contact = on.currentContactDetail as Contact | null;
  return contact ? [contact] : on.currentCompany?.id === lastCompanyId ? _lastCompanyContacts : [];
}

/** The open contact, else the people who are ticked, in the order of the list. */
function chosen(): readonly Contact[] {
  const isOpen = Boolean(on.currentContactDetail);
  return everybody().filter(({ email = '' }) => email && (isOpen || selectedContactEmails.has(email)));
}

export function onContactCheckChange(): void {
  for (const { value, checked } of document.querySelectorAll<HTMLInputElement>('.contact-chk'))
    selectedContactEmails[checked ? 'add' : 'delete'](value);
  const canEnrol = typed('companyEnrollSeq') && chosen().length && !outcome?.isRunning;
  document.getElementById('companyEnrollBtn')?.toggleAttribute('disabled', !canEnrol);
  for (const control of document.querySelectorAll('[data-needs-ticks]')) control.toggleAttribute('disabled', !chosen().length);
}

/** Tells it on the card of its own record alone: the user may be on another by now. */
function tell(said: NonNullable<typeof outcome>): void {
  outcome = said;
  if (on._entityDetailState?.id === said.id) say('companyEnrollStatus', said.words, said.tone);
  onContactCheckChange();
}

export async function enrollCompanyContacts(): Promise<void> {
  const [sequence, fromAccount, whom, page] = [typed('companyEnrollSeq'), typed('companyEnrollFromAcct'), chosen(), on._entityDetailState];
  if (!sequence || !whom.length || !page || outcome?.isRunning) return;
  tell({ id: page.id, words: 'Enrolling...', tone: 'soon', isRunning: true });
  const refusals: string[] = [];
  for (const { id: contactId, email = '' } of whom) {
    const answer = await ask(enrollAddress, { email, contactId, sequence, fromAccount });
    if (!answer.ok) refusals.push(answer.error || 'no reason given');
  }
  const [refused, enrolled] = [refusals.length, whom.length - refusals.length];
  const words = refused
    ? `✓ ${enrolled} enrolled, ${refused} failed (${refusals[0]})`
    : `✓ Enrolled ${enrolled} in ${sequenceName(sequence)}`;
  const said = { id: page.id, words, tone: refused ? ('soon' as const) : ('ok' as const) };
  tell(said);
  setTimeout(() => {
    if (outcome !== said) return;
    outcome = undefined;
    say('companyEnrollStatus', '');
  }, 5000);
  if (enrolled) await on.loadEntity(page.type, page.id);
}

export function showEmailSelected(): void {
  if (chosen().length) void on._tplGenerateFor(chosen());
}

/** Goes to where the ticked people are enrolled. */
export function showEnrollSelected(): void {
  if (!chosen().length) return;
  on.switchCompanyTab('enroll');
  document.getElementById('companyEnrollSeq')?.focus();
}

/** Writes to, or enrols, the ticked people, or all of the company's when nobody is. */
export function _companyContactsEngage(mode: 'email' | 'enroll'): void {
  engage(mode, addToDirectory(chosen().length ? chosen() : everybody()));
}

/** Lists the next steps of the open contact again. */
export async function loadContactUpcomingSteps(): Promise<void> {
  await on._zvCardRefresh([section]);
}

function stepRow({ followupName, sequenceName: name, followupId, kind, sequenceId, stepNum, totalSteps, dueAt }: ScheduledEmail): Html {
  const isSequence = (kind ?? (sequenceId && 'sequence')) === 'sequence';
  const due = dueAt ? `Due ${new Date(dueAt).toLocaleDateString(undefined, { dateStyle: 'medium' })}` : '—';
  return row({
    mark: icon(isSequence ? 'steps' : 'reply', 's'),
    title: followupName || name || followupId || '(no template)',
    detail: [stepNum && `Step ${stepNum}${totalSteps ? `/${totalSteps}` : ''}`, due].filter(Boolean).join(' · '),
  });
}

export function renderCallBookedButton(contact: object): Html {
  const isBooked = isCallBooked(contact);
  return button({
    label: isBooked ? '✓ Call Booked' : 'Call Booked',
    small: true,
    on: isBooked,
    press: call('toggleCallBooked'),
    more: { id: 'contactCallBookedBtn' },
  });
}

export function renderContactSequence(contact: object): Html {
  const [sequence, status] = [sequenceOf(contact), statusOf(contact)];
  const pause =
    (sequence || status === 'paused') &&
    !isOptedOut(status) &&
    !isOutOfReach(contact) &&
    button({ label: status === 'paused' ? 'Resume' : 'Pause', small: true, press: call('pauseContactSequence') });
  return row({
    title: sequence ? sequenceName(sequence) : 'In no sequence',
    detail: html`${on._ccStatusBadge(status) || 'Active'}`,
    actions: html`${pause}${renderCallBookedButton(contact)}`,
    more: { id: 'contactSequenceCard' },
  });
}

function ofContact({ id, record, upcoming }: CardContext): Html {
  const steps = !upcoming
    ? unread('The upcoming steps', section)
    : upcoming.length
      ? upcoming.map(stepRow)
      : empty({ text: 'No upcoming steps' });
  return html`${renderContactSequence(record)}${pickers(id)}${sectionHead({ title: 'Upcoming steps', count: upcoming?.length || undefined })}<div id="contactHistory">${steps}</div>`;
}

export function renderCompanyStats(contacts: readonly object[]): Html | '' {
  const counts = [...outreachGroups]
    .map(([label, isIn]) => [label, contacts.filter(isIn).length] as const)
    .filter(([, count]) => count > 0);
  const drawn = counts.map(([label, count]) => html`<span class="grade"><b>${figure(count)}</b> ${label}</span>`);
  return drawn.length ? html`<p class="grades" id="companyStats">${drawn}</p>` : '';
}

function tickRow([contact, checked]: readonly [Contact, boolean]): Html {
  const { email = '', status } = contact;
  const more = { class: 'chk contact-chk', 'data-email': email };
  const tick = checkbox({
    label: displayName('contact', contact),
    value: email,
    checked,
    disabled: !email,
    change: call('onContactCheckChange'),
    more,
  });
  return html`<div class="li">${tick}<span class="grow"></span><span class="muted sm cut">${email ? sequenceName(sequenceOf(contact)) : 'No address'}</span>${on._ccStatusBadge(status)}</div>`;
}

function ofCompany({ id, outreachPeople }: CardContext): Html {
  if (!outreachPeople) return unread('The contacts', section);
  if (!outreachPeople.length) {
    const add = button({ label: 'Add a contact', small: true, press: call('_entityAddContact', 'company', id) });
    return empty({ text: 'Nobody to reach out to yet.', action: add });
  }
  [_lastCompanyContacts, lastCompanyId] = [outreachPeople, id];
  for (const ticked of selectedContactEmails)
    if (!outreachPeople.some(({ email }) => email === ticked)) selectedContactEmails.delete(ticked);
  return html`${renderCompanyStats(outreachPeople)}${pickers(id)}${lateRows(
    outreachPeople.map((contact) => [contact, selectedContactEmails.has(contact.email ?? '')] as const),
    tickRow,
  )}`;
}

registerSection({
  type: section,
  label: 'Outreach',
  desc: 'Who is in which sequence, what goes out next, and the way to enroll',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 5, h: 5 },
  fits: ['company', 'contact'],
  tables: ['contact', 'sequence', 'scheduled_email'],
  async loadEntity(context) {
    const { type, id } = context;
    const asked = type === 'company' ? peopleOfAccount(context) : ask(scheduledEmails, { contactId: id, status: 'pending' });
    const [answer, standing] = await Promise.all([
      asked,
      type === 'company' ? readStanding(context) : undefined,
      loadSequencesForEnroll(),
      on._zvCfgEnsure(),
    ]);
    if (!answer.ok) return {};
    return 'links' in answer
      ? { outreachPeople: answer.links.map(({ record }) => inTouch(record, standing?.[record.id]?.lastAt)) }
      : { upcoming: answer.scheduled };
  },
  headerActions(context) {
    if (on._isMirror(context)) return '';
    const files = button({
      label: 'Message files',
      icon: 'file',
      small: true,
      press: call('showEmailSelected'),
      more: { id: 'emailSelectedBtn', 'data-needs-ticks': '', title: 'Write .eml files from a template' },
    });
    return html`${button({ label: 'Email', icon: 'mail', small: true, press: call('_companyContactsEngage', 'email') })}${files}`;
  },
  renderEntity: (context) => (on._isMirror(context) ? '' : context.type === 'company' ? ofCompany(context) : ofContact(context)),
  afterRender: onContactCheckChange,
});
