import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { wall } from '#mail/filing/server/door.ts';
import { allMail } from '#mail/mailbox/server/door.ts';
import { _cAddrs } from '#mail/mailbox/shared/inbox-lists.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { rows as recordRows } from '#book/records/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { outcomeOf, type ActivityCompany, type ActivityContact } from '../../shared/activity.ts';
import { groupByAddress, groupInSteps, isInbound, once, type MailItem } from '../reports/filed-items.ts';

/** A contact who was written to, with the fields by which reports choose and group. */
export interface WrittenTo {
  contact: ActivityContact & { companyId?: string; partnerId?: string; nam?: string; personState?: string };
  account: AnyRecord | undefined;
  /** The ids of the mails: one to three people is in the list of each. */
  mails: readonly string[];
}

const contactFields =
  'companyId partnerId firstName lastName email altEmail emailCandidates jobTitle linkedIn company url status callBooked call_booked oppCreated opportunityCreated lastEmailed nam personState _pendingConfirm'.split(
    ' ',
  );
const dayOf = (time: unknown): string => _cfDayOf(String(time ?? '')) || (String(time ?? '').split('T')[0] ?? '');
const timeOf = ({ sentAt, date, createdAt }: AnyMail): string => sentAt || date || createdAt || '';

/** Everybody who got a mail for work since a time, or ever; with their account. */
export async function writtenTo(app: App, since = ''): Promise<WrittenTo[]> {
  const { read } = app.use(recordRows);
  const sends: AnyMail[] = [];
  await eachInSteps((await app.use(allMail)._allMailRows()) as AnyMail[], (mail) => {
    if (!isInbound(mail as MailItem) && mail.status !== 'received' && timeOf(mail) >= since) sends.push(mail);
  });
  const byContact = await groupInSteps(sends, ({ contactId }) => contactId);
  const byAddress = await groupByAddress(sends as (AnyMail & MailItem)[]);
  const accounts = await accountFinder(await accountsOf(app));
  const found: WrittenTo[] = [];
  const isOfWork = await app.use(wall).mailOf('work');
  await eachInSteps(await app.use(wall)._wallFilter('contact', await read('contact', contactFields)), (row) => {
    if (isUnderReview(row)) return;
    const { altEmail, emailCandidates, ...contact } = row as Partial<WrittenTo['contact'] & Contact> & { id: string; lastEmailed?: string };
    const addresses = _cAddrs({ email: contact.email, altEmail, emailCandidates });
    const all = once([...(byContact.get(row.id) ?? []), ...addresses.flatMap((address) => byAddress.get(address) ?? [])], ({ id }) => id);
    const own = all.filter(({ accountEmail }) => isOfWork({ accountEmail, companyId: contact.companyId || contact.partnerId }, 'out'));
    // A friend is on file too, and hears from the private mailbox.
    if (all.length && !own.length) return;
    const [newest] = own.map(timeOf).toSorted((a, b) => b.localeCompare(a));
    const { lastEmailed = '' } = contact;
    if (!own.length && (!lastEmailed || lastEmailed < since)) return;
    const [emailCount, lastEmail] = [own.length, dayOf(newest ?? lastEmailed)];
    found.push({
      contact: { ...contact, emailCount, lastEmail, outcome: outcomeOf(contact) },
      account: accounts(contact),
      mails: own.map(({ id }) => id),
    });
  });
  return found;
}

/** The companies and the partners, each with its name and site where a company has them. */
export async function accountsOf({ use }: App): Promise<AnyRecord[]> {
  const { read } = use(recordRows);
  const fields = ['companyName', 'companyUrl', 'name', 'url', 'accountTeam', 'accountOwner'];
  const [companies, partners] = [await read('company', fields), await read('partner', fields)];
  const named = (partner: AnyRecord): AnyRecord => ({
    ...partner,
    companyName: displayName('partner', partner),
    companyUrl: firstText(partner, 'companyUrl', 'url'),
  });
  return [...companies, ...partners.map(named)];
}

/** A contact's account by its id, else by the name that the contact gives. */
async function accountFinder(
  companies: AnyRecord[],
): Promise<(contact: { companyId?: string; partnerId?: string; company?: string }) => AnyRecord | undefined> {
  const [byId, byName] = [new Map<string, AnyRecord>(), new Map<string, AnyRecord>()];
  const nameOf = (name: unknown): string =>
    String(name ?? '')
      .trim()
      .toLowerCase();
  await eachInSteps(companies, (company) => {
    byId.set(company.id, company);
    const name = nameOf(company['companyName']);
    if (name && !byName.has(name)) byName.set(name, company);
  });
  return ({ companyId, partnerId, company }) => byId.get(companyId || partnerId || '') ?? byName.get(nameOf(company));
}

/** The same people company by company; those who got most mail come first. */
export function byCompany(found: readonly WrittenTo[]): ActivityCompany[] {
  const groups = Map.groupBy(found, ({ contact, account }) => account?.id ?? contact.company?.trim().toLowerCase() ?? '');
  return [...groups.values()]
    .map((people) => {
      const [{ contact, account }] = people as [WrittenTo];
      return {
        company: String(account?.['companyName'] || contact.company || 'No company'),
        url: String(account?.['companyUrl'] || contact.url || ''),
        contacts: people.map((one) => one.contact).toSorted((a, b) => b.lastEmail.localeCompare(a.lastEmail)),
        totalEmails: emailsTo(people),
      };
    })
    .toSorted((a, b) => b.totalEmails - a.totalEmails);
}

export function emailsTo(people: readonly WrittenTo[]): number {
  return new Set(people.flatMap(({ mails }) => mails)).size;
}
