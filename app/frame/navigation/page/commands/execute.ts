import { comparableName } from '#book/records/shared/comparable.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { domOf } from '#core/shared/domain.ts';
import type { AnyRecord, RecordType } from '#core/shared/records.ts';
import { _dashWordIn, newContactIn } from '#ai/chat/shared/requests.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { createDeal } from '#book/deals/shared/deal-routes.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { wholeAmount } from '#book/records/shared/field-format.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { likelyScore, preCheck } from '#book/records/shared/review-routes.ts';
import { whyUnread } from '#book/records/shared/typed-field.ts';
import { stateCode, stateName } from '#insight/maps/shared/us-states.ts';
import { followupTemplates } from '#mail/templates/shared/template.ts';
import { enrollContacts } from '#outreach/sequences/shared/enrolment.ts';
import { sequenceList } from '#outreach/sequences/shared/sequence.ts';
import { finders, refill } from '../palette/cache.ts';
import { askChat } from './chat.ts';
import { findEntity, type Found } from './find-entity.ts';
import { _cmdSelectedEntity } from './mentions.ts';
import { _handleCmdNavigation } from './navigate.ts';
import { closeCmdBar } from './open-bar.ts';
import { addResult, showLines } from './results.ts';

type Command = [words: RegExp, run: (rest: string) => unknown];

/** What a command did, or why it didn't. */
const said = (line: string, failed = false): void => showLines([line], failed);

/** The commands that are being carried out: pressed twice, Enter does each once. */
const underway = new Set<string>();

const input = (): HTMLInputElement | null => document.querySelector('#cmdInput');

/** A command that was carried out leaves the field: another Enter would do it again. The next one may name what it added. */
function done(line: string): void {
  const field = input();
  if (field && underway.has(field.value.trim())) field.value = '';
  void refill();
  said(line);
}

/** The person or company that was last said to be on file: Enter pressed again adds another. */
let told = '';

/** The name of one on file whom a new record may repeat; empty where there is none, or the user was told so. */
async function onFile(type: 'contact' | 'company', record: Partial<AnyRecord>): Promise<string> {
  const typed = JSON.stringify(record);
  const answer = told === typed ? undefined : await ask(preCheck, { entityType: type, record });
  const known = answer?.ok ? answer.duplicates.find(({ score }) => score >= likelyScore) : undefined;
  told = known ? typed : '';
  return known ? displayName(type, known.record) || known.name : '';
}

async function add(type: 'contact' | 'company', record: Partial<AnyRecord>, line: string): Promise<void> {
  const known = await onFile(type, record);
  if (known) said(`${known} is on file already. Press Enter again to add another.`, true);
  else await save(type, record, line);
}

async function save(type: RecordType, record: Partial<AnyRecord>, line: string): Promise<void> {
  const answer = await ask(saveRecord, { type, record: { ...record, ...madeIn(on._zvUiMode(), type, record) } });
  if (answer.ok) done(line);
  else said(answer.error, true);
}

interface AtAccount {
  rest: string;
  company: string;
  companyId: string;
  /** Names the account where it was typed in part: the user sees whose it was taken for. */
  where: string;
}

/** Takes what follows "at" off the end: the account of this name, else the only one that has these words in its name. */
function atAccount(text: string): AtAccount {
  const [, rest = text, company = ''] = /^(.*?)\s+at\s+(.+)$/i.exec(text) ?? [];
  const near = company ? finders.companies.best(company, 20) : [];
  const same = near.find(({ name }) => comparableName(name) === comparableName(company));
  const [part, another] = near.filter(({ name }) => _dashWordIn(company, name));
  const known = same ?? (another ? undefined : part);
  const where = known && !same ? ` at ${known.name}` : '';
  return { rest: rest.trim(), company: known?.name ?? company, companyId: known?.id ?? '', where };
}

const phone = /(?<!\S)\+?\(?\d[\d\s().-]{5,}\d(?!\S)/;

function addContact(text: string): unknown {
  const [number = ''] = phone.exec(text) ?? [];
  const typed = newContactIn(`add contact ${text.replace(number, '')}`);
  if (!typed) return said('Write it as: add contact First Last, the email address, then “at” and the company.', true);
  const { company, companyId, where } = atAccount(` at ${typed.atCo}`);
  const { first: firstName, last: lastName } = splitName(`${typed.first} ${typed.last}`);
  const { email } = typed;
  return add(
    'contact',
    { firstName, lastName, email, ...(number && { phone: number }), company, companyId },
    `Added ${`${firstName} ${lastName}`.trim() || email}${where}.`,
  );
}

function addCompany(text: string): unknown {
  const site = text.split(/[\s()<>]+/).findLast((word) => /^\S+\.[a-z]{2,}\S*$/i.test(word)) ?? '';
  const companyName =
    text
      .replace(site, '')
      .replace(/\(\s*\)|<\s*>|[\s,]+$/g, '')
      .trim() || domOf(site);
  return companyName ? add('company', { companyName, companyUrl: site }, `Added ${companyName}.`) : said('What is it called?', true);
}

/** With a currency, or at the end of the name: "Roof 48k" has an amount, and "Phase 2" and "Roof 2027" have none. */
const amounts = [
  /-?[$€£](?:\s*\d|[^\s\d,.;])\S*(?:\s+(?:thousand|million|billion)\b)?/i,
  /(?<!\S)(?:\d{1,3}(?:[ \u00a0\u202f]\d{3})+|\d)[\d.,]*(?:\s?(?:k|m|thousand|million))?\s?(?:[$€£]|usd|eur|gbp|dollars|euros?)(?!\S)/i,
  /(?<!\S)(?:\d[\d.,]*\s?(?:k|m|thousand|million)|\d{1,3}(?:,\d{3})+)(?=\s*$|\s+at\s)/i,
];

async function addDeal(text: string): Promise<void> {
  const typed = amounts.map((form) => form.exec(text)?.[0]).find(Boolean) ?? '';
  const amount = wholeAmount(typed.replace(/\s?(?:dollars|euros?)$/i, ''));
  if (typed && amount === undefined) return said(whyUnread('currency', typed), true);
  const { rest, company, companyId, where } = atAccount(text.replace(typed, ' ').replace(/\s+/g, ' ').trim());
  const name = rest.replace(/\s+(?:for|worth)$/i, '');
  const money = amount !== undefined && { amount };
  if (!name) return said('What is the deal called?', true);
  const answer = await ask(createDeal, { action: 'create', opp: { name, ...(company && { company, companyId }), ...money } });
  if (answer.ok) done(`Added ${name}${where}.`);
  else said(answer.error, true);
}

/** Whether the words that a text begins with name a record: "to" is no part of "Tobias", and "the" no deal of that beginning. */
function isNamed(words: string, { type, name }: Found): boolean {
  if (type === 'contact') return _dashWordIn(words, name);
  const [typed, whole] = [comparableName(words), comparableName(name)];
  return typed === whole || (typed.length > 3 && whole.startsWith(typed) && _dashWordIn(words, name));
}

/** Parts a name from the text after it, if any: the mention chosen last, else the longest beginning that names a record. */
async function parted(text: string): Promise<{ about: Found; rest: string } | undefined> {
  const chosen = _cmdSelectedEntity?.value ?? '';
  const words = text.replace(/^@/, '').trim().split(/\s+/);
  // "Dana Castell: wants samples"
  const first = (count: number): string => words.slice(0, count).join(' ').replace(/[:,]$/, '');
  const isFirst = (name: string): boolean => comparableName(first(name.split(/\s+/).length)) === comparableName(name);
  const known = chosen && isFirst(chosen) ? chosen.split(/\s+/).length : 0;
  for (let count = known || Math.min(3, words.length); count > 0; count--) {
    const about = await findEntity(first(count));
    if (about && (text.startsWith('@') || isNamed(first(count), about)))
      return { about, rest: words.slice(isFirst(about.name) ? about.name.split(/\s+/).length : count).join(' ') };
  }
  return undefined;
}

/** Where two people have the name, nobody could tell afterwards on whom it was done. */
function isUnclear({ sharedName = '' }: Found): boolean {
  if (sharedName) said(`More than one contact is called “${sharedName}”. Choose one after an @.`, true);
  return sharedName !== '';
}

/** Empty for a company that is only a word on somebody's record: nothing can be filed there. */
const idOf = ({ id, contactId, companyId }: Found): string => contactId || id || companyId;

/** The record as notes and activities name it. */
function filedOn(found: Found): Partial<AnyRecord> {
  const { type, id, contactId, companyId } = found;
  return {
    entityType: type,
    entityId: idOf(found),
    companyId,
    ...(type === 'contact' && { contactId }),
    ...(type === 'opportunity' && { opportunityId: id }),
  };
}

async function note(text: string): Promise<void> {
  const found = await parted(text);
  if (!found || !idOf(found.about)) return said('Nobody of this name was found. Choose one after an @.', true);
  if (!found.rest) return said('Write it as: note @Name your note text', true);
  if (isUnclear(found.about)) return;
  await save('note', { ...filedOn(found.about), text: found.rest, date: new Date().toISOString() }, `Noted on ${found.about.name}.`);
}

async function activity(text: string): Promise<void> {
  const [, name = '', activityType = '', subject = ''] = /^(.+?)\s+(call|meeting|email|task)\b\s*(.*)$/i.exec(text) ?? [];
  const about = name ? await findEntity(name.replace(/^@/, '')) : undefined;
  if (!about || !idOf(about)) return said('Write it as: activity @Name call Subject', true);
  if (isUnclear(about)) return;
  const [kind, now] = [activityType.toLowerCase(), new Date()];
  // Due today, it stands among the tasks of the day, where it can be ticked off or moved.
  const due = { status: 'open', dueDate: localDay(now), date: now.toISOString() };
  await save('activity', { ...filedOn(about), activityType: kind, subject: subject || kind, ...due }, `Added to ${about.name}.`);
}

/** The one that is called so, or else the only one whose name holds the words; a sentence where there is none. */
function oneNamed<Item extends { name?: string | undefined }>(items: readonly Item[], words: string, noun: string): Item | string {
  const named = (is: (name: string) => boolean): Item[] => items.filter(({ name = '' }) => is(name.toLowerCase().trim()));
  const wanted = words.toLowerCase().trim();
  const [exact] = named((name) => name === wanted);
  const [found, other] = named((name) => name.includes(wanted));
  if (exact || (found && !other)) return exact ?? (found as Item);
  return other ? `More than one ${noun} matches “${words}”. Write its whole name.` : `No ${noun} is called “${words}”.`;
}

async function enroll(text: string): Promise<void> {
  const [, name = '', wanted = ''] = /^@?(.+?)\s+in\s+(.+)$/i.exec(text) ?? [];
  const about = name ? await findEntity(name) : undefined;
  if (!about?.contactId) return said('Write it as: enroll @Name in sequence-name', true);
  if (isUnclear(about)) return;
  const known = await ask(sequenceList, {});
  const sequence = known.ok ? oneNamed(known.sequences, wanted, 'sequence') : known.error;
  if (typeof sequence === 'string') return said(sequence, true);
  const answer = await ask(enrollContacts, { contactIds: [about.contactId], sequenceId: sequence.id });
  if ('error' in answer) return said(answer.error, true);
  if (answer.enrolled) done(`${about.name} is in ${sequence.name}.`);
  else said(`${about.name} was not enrolled: ${answer.reasons?.[0] ?? 'they may not be written to'}.`, true);
}

/** The mail waits in its dialog, written from the template: it goes out when the user sends it there. */
async function send(text: string): Promise<void> {
  const found = await parted(text);
  if (!found?.about.email) return said('Nobody of this name has an address here. Choose one after an @.', true);
  if (!found.rest) return said('Write it as: send @Name template-path', true);
  if (isUnclear(found.about)) return;
  const known = await ask(followupTemplates, {});
  const template = known.ok ? oneNamed(known.followups, found.rest, 'template') : known.error;
  if (typeof template === 'string') return said(template, true);
  closeCmdBar();
  const { email, name, contactId = '' } = found.about;
  await on._briefMatchEmail(email, name, contactId);
  await on._entityEnsureTemplates();
  on._entityEngageLoadTemplate(template.id);
}

function goTo(page: string, filters: Record<string, unknown>): void {
  closeCmdBar();
  _handleCmdNavigation({ page, filters });
}

/** A state stands in the book by its name or by its letters. */
function inState(typed: string): unknown {
  const code = stateCode(typed);
  return code ? { vals: [code, stateName(code)] } : typed;
}

async function find(text: string): Promise<void> {
  showLines([]);
  const answer = await ask(contactSearch, { page: 1, pageSize: 8, includePartner: 1, q: text, sort: 'name', mode: on._zvUiMode() });
  for (const { id, name, domain } of finders.companies.best(text, 6, 2)) addResult({ type: 'company', id, name, location: domain });
  for (const { id, firstName = '', lastName = '', ...more } of 'contacts' in answer ? answer.contacts : []) {
    const { email = '', jobTitle = '', company = '', companyId = '' } = more;
    addResult({ type: 'contact', id, name: `${firstName} ${lastName}`.trim(), email, jobTitle, company, companyId });
  }
  if (!document.querySelector('#cmdResults .cmd-result')) said('No matches');
}

const commands: Command[] = [
  [/^add contact\s+/i, addContact],
  [/^add company\s+/i, addCompany],
  [/^add (?:opp|deal|opportunity)\s+/i, addDeal],
  [/^note\s+/i, note],
  [/^activity\s+/i, activity],
  [/^enroll?\s+/i, enroll],
  [/^send\s+/i, send],
  [/^show (?:ops|opps|deals) in\s+/i, (stage) => goTo('opportunities', { stage })],
  [/^show contacts in\s+/i, (state) => goTo('contacts', { personState: inState(state) })],
  [/^find\s+/i, find],
];

/** Whether a text begins as a command does. */
export const isCommand = (text: string): boolean => commands.some(([start]) => start.test(text));

/** Runs what stands in the command bar. What is no command of its own is asked of the chat. */
export async function execCmd(): Promise<void> {
  const typed = input()?.value.trim() ?? '';
  if (!typed || underway.has(typed)) return;
  const [words, run] = commands.find(([start]) => start.test(typed)) ?? [];
  if (!words || !run) {
    closeCmdBar();
    return askChat(typed, 80);
  }
  underway.add(typed);
  try {
    await run(typed.replace(words, '').trim());
  } finally {
    underway.delete(typed);
  }
}
