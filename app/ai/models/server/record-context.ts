import type { App } from '#core/server/app.ts';
import { phrase } from '#core/shared/phrase.ts';
import { isTableName, tableName, type AnyRecord } from '#core/shared/records.ts';
import { meantType } from '#book/companies/server/door.ts';
import { people as peopleOfRecords } from '#book/contacts/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { DEAL_SUMMARY_FIELDS } from '#book/deals/shared/summary-fields.ts';
import { notesOn } from '#book/notes/server/door.ts';
import { isKeptToTeam, textOf, type Note } from '#book/notes/shared/note.ts';
import { _isAiNote } from '#book/notes/shared/ai-note.ts';
import { columns, customTypes, recordAddresses } from '#book/records/server/door.ts';
import { _cfDayOf, localDay, onTheClock } from '#book/records/shared/calendar-day.ts';
import { isProtected, labelOf } from '#book/records/shared/columns.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _ccFlattenServer } from '#book/records/shared/flat-value.ts';
import { type LinkEntry, recordDeals } from '#book/records/shared/link-routes.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { _shareStripInternal } from '#mail/inbox/shared/summary-rules.ts';
import { wall } from '#mail/filing/server/door.ts';
import { accountMail } from '#mail/mailbox/server/door.ts';
import { isPrivateMail } from '#mail/mailbox/shared/mailbox-side.ts';
import { _mailHappened, otherAddress, wasSent, type AnyMail } from '#mail/mailbox/shared/message.ts';
import { _ownMailIdentity, isOfOwnFirm } from '#mail/mailbox/shared/own-mail.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { _computeEngagement, addressesOf } from '#outreach/tracking/shared/engagement.ts';
import { cardContext, type RecordContext } from './door.ts';

const longestFact = 400;
const longestNote = 1200;
const most = { people: 25, deals: 15, notes: 12, mails: 8 };

/** What an AI can do nothing with, or must not know: ids, stamps, pictures, passwords and what the app keeps for itself. */
const ofNoUse = /^_|^(id|cardId|name)$|(Id|Ref|At|Logo|logo|photo|photoUrl|[Pp]assword)$|^(created|updated)By|InstallId$/;

/** Lists and objects are the app's own business, but for those that the user's cards hold. */
function factLines(record: object, isUsersOwn: (field: string) => boolean = () => false): string[] {
  const facts = Object.entries(record).filter(
    ([key, value]) => !ofNoUse.test(key) && !isProtected(key) && (typeof value !== 'object' || isUsersOwn(key)),
  );
  return facts.flatMap(([key, value]) => phrase(`${labelOf(key)}: `, _ccFlattenServer(onTheClock(value)).slice(0, longestFact)) || []);
}

function ownFacts({ use, gather }: App, type: string, whole: AnyRecord, toOthers: boolean): string[] {
  const kept = new Set(toOthers ? gather('ownSideFields').flatMap((fields) => fields[type] ?? []) : []);
  const record = Object.fromEntries(Object.entries(whole).filter(([key]) => !kept.has(key))) as AnyRecord;
  const defined = use(columns).loadCustomColumnRegistry().fieldDefs;
  const listed = use(customTypes).all().get(type)?.fields ?? [];
  const facts = factLines(record, (field) => `${type}:${field}` in defined || listed.includes(field));
  const place = listed.length && !firstText(record, 'address') ? use(recordAddresses)._zvRecordAddress(type, record, true) : '';
  return place ? [...facts, `Address: ${place}`] : facts;
}

function section(title: string, lines: readonly string[]): string {
  return lines.length ? `=== ${title} ===\n${lines.join('\n')}` : '';
}

/** How firm its seller thinks a deal is, what stands in its way, and who else is in it. */
function qualification({ dealSummary }: Opportunity): string {
  const answers = DEAL_SUMMARY_FIELDS.flatMap(({ key, label }) => phrase(`${label}: `, firstText(Object(dealSummary), key)) || []);
  return section('QUALIFICATION', answers);
}

const newestFirst = (a: Note, b: Note): number => String(b.date ?? b.createdAt).localeCompare(String(a.date ?? a.createdAt));

async function notesOf({ store }: App, type: string, id: string, toOthers: boolean): Promise<string[]> {
  const filed = (await notesOn(store, type, id)).filter((note) => !(toOthers && isKeptToTeam(note)));
  const people = filed.filter((note) => !_isAiNote(note) && !note.system && textOf(note).trim()).toSorted(newestFirst);
  return people.slice(0, most.notes).map((note) => {
    const day = _cfDayOf(String(note.date ?? note.createdAt));
    return `[${day}]${isKeptToTeam(note) ? ' (internal)' : ''} ${textOf(note).trim().slice(0, longestNote)}`;
  });
}

function peopleSection(people: readonly Contact[]): string {
  const personLine = (person: Contact): string =>
    `${displayName('contact', person)}${phrase(', ', person.jobTitle || person.title)}${_doNotContact(person) ? ', has left or wants no mail' : ''} [id ${person.id}]`;
  return section(`PEOPLE (${people.length})`, people.slice(0, most.people).map(personLine));
}

async function dealSection({ api }: App, type: string, id: string, toOthers: boolean): Promise<string> {
  const answer = await api(recordDeals, { id, type: tableName(type) });
  const deals = (answer.ok ? answer.links : [])
    .filter(({ record }) => !(toOthers && isUnderReview(record)))
    .toSorted((a, b) => Number(isOpen(b.record as Opportunity)) - Number(isOpen(a.record as Opportunity)));
  const dealLine = ({ name, record }: LinkEntry): string =>
    `${name} [id ${record.id}]: ${factLines({ ...record })
      .slice(0, 8)
      .join('; ')}`;
  return section(`DEALS (${deals.length})`, deals.slice(0, most.deals).map(dealLine));
}

type MailTest = (mail: AnyMail, direction: 'in' | 'out') => boolean;

/** A friend on file may also write to the user's private mailbox: no AI reads that for work, and for others none that is filed here either. */
async function readableMail({ use, loadConfig }: App, account: string, toOthers: boolean): Promise<MailTest> {
  if (use(wall)._sideOf(account) === 'life') return () => true;
  const [isOfWork, config] = [await use(wall).mailOf('work'), loadConfig()];
  return (mail, direction) => isOfWork(mail, direction) && !(toOthers && isPrivateMail(mail, direction, config));
}

/** How the record's people answer mail, and the latest that went back and forth. */
async function mailLines(
  { store, use, loadConfig }: App,
  companyId: string,
  people: readonly Contact[],
  isReadable: MailTest,
): Promise<string[]> {
  const [ids, addresses] = [people.map(({ id }) => id), people.flatMap(addressesOf)];
  const tracked = await store.findAny(tableName('email_track'), { contactId: ids, toKey: addresses });
  const mail = await use(accountMail)(companyId, people);
  const own = mail.email_send.filter((one) => _mailHappened(one) && isReadable(one, one.status === 'received' ? 'in' : 'out'));
  const known = new Set(own.flatMap(({ messageId }) => messageId || []));
  // What the user deleted is not read out to anybody.
  const synced = mail.email
    .filter(({ messageId = '', inboxHidden, deletedAt }) => !known.has(messageId) && !inboxHidden && !deletedAt)
    .filter((one) => isReadable(one, wasSent(one) ? 'out' : 'in'));
  const firm = _ownMailIdentity(loadConfig());
  // What a colleague wrote to them, with a copy to the user, are no words of theirs.
  const isTheirs = (one: AnyMail): boolean => !wasSent(one) && !isOfOwnFirm(firm, one.addr || otherAddress(one));
  const history = [
    ...own.map(({ status, subject, snippet, sentAt, createdAt }) => ({
      status,
      subject,
      snippet,
      inbound: status === 'received',
      at: sentAt ?? createdAt,
    })),
    ...synced.map((mail) => ({ subject: mail.subject, snippet: mail.snippet, inbound: isTheirs(mail), at: mail.date })),
  ];
  if (!history.length && !tracked.length) return [];
  const { sends, opens, opensSuspect, clicks, replies } = _computeEngagement(tracked, history, ids, addresses);
  const latest = history.toSorted((a, b) => (b.at ?? '').localeCompare(a.at ?? '')).slice(0, most.mails);
  return [
    `Mails: ${sends}, of which from them: ${replies}. Opened by a person: ${opens}; by a machine alone: ${opensSuspect}. Clicked: ${clicks}.`,
    ...latest.map(
      ({ at = '', inbound, subject = '', snippet }) =>
        `[${_cfDayOf(at)}] ${inbound ? 'received' : 'sent'} "${subject}"${phrase(': ', snippet)}`,
    ),
  ];
}

/** What the book holds about a record: its facts, an account's people and deals, its mail, the notes that people wrote, and its cards. */
export function makeRecordContext(app: App): RecordContext {
  return async (given, id, reader) => {
    const type = meantType(app.store, given, id);
    const toOthers = reader === 'toOthers';
    const record = isTableName(type) && id ? app.store.get(type, id) : null;
    if (!record) return '';
    const isPerson = type === 'contact' || type === 'lead';
    const known = isPerson ? [record as Contact] : await app.use(peopleOfRecords).around(type, record);
    const people = known.filter((person) => !(toOthers && isUnderReview(person)));
    const isAccount = type === 'company' || type === 'partner';
    // What an event or a list gathers is more than its own people, and their mail is about other things.
    const isTheirs = isAccount || people.length <= most.people;
    const isReadable = await readableMail(app, isAccount ? id : String(record.companyId ?? ''), toOthers);
    const mail = isTheirs ? await mailLines(app, isAccount ? id : '', people, isReadable) : [];
    // Who works on it, and what they think of its chances, is for nobody else.
    const cards = await app.use(cardContext).buildCardAIContext(type, id, toOthers ? ['accountTeam', 'analysis'] : []);
    const sections = [
      // Without it a model takes what is due for past or far away.
      `Today is ${localDay(new Date(app.now()))}.`,
      `=== ${type.toUpperCase()}: ${displayName(type, record) || id} ===\n${ownFacts(app, type, record, toOthers).join('\n')}`.trim(),
      type === 'opportunity' && !toOthers ? qualification(record as Opportunity) : '',
      isPerson ? '' : peopleSection(people),
      await dealSection(app, type, id, toOthers),
      section('MAIL AND ENGAGEMENT', mail),
      section('NOTES, THE NEWEST FIRST', await notesOf(app, type, id, toOthers)),
      toOthers ? _shareStripInternal(cards) : cards.trim(),
    ];
    return sections.filter(Boolean).join('\n\n');
  };
}
