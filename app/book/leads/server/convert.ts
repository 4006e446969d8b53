/** A lead becomes a contact. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { inUsualMode } from '#core/server/caller-mark.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { newId } from '#core/shared/records.ts';
import { accountWith, companies, type PartnerIndex, partnerIndex, worksAt } from '#book/companies/server/door.ts';
import { firmNamed } from '#book/companies/shared/company-name.ts';
import { beginsAs } from '#book/companies/shared/named-by-site.ts';
import { contactAt } from '#book/contacts/server/door.ts';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { CONTACT_CORE_FIELDS } from '#book/contacts/shared/core-fields.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { areOthers } from '#book/contacts/shared/same-person.ts';
import { notes } from '#book/notes/server/door.ts';
import { columns } from '#book/records/server/door.ts';
import { bulkTags } from '#book/records/shared/bulk-routes.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { tagsIn } from '#book/records/shared/tags.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _ownMailDomains } from '#mail/mailbox/shared/own-mail.ts';
import { convertLead, type LeadConverted } from '../shared/convert.ts';
import type { Lead } from '../shared/lead.ts';
import { _leadCarryOver } from './carry-over.ts';
import { leadConversion, type LeadConversion } from './door.ts';

/** What a lead's status says once they are a contact. */
export const convertedStatus = 'Converted';

/** The company or partner that a lead works at, made where it is not on file. */
async function companyOf(
  app: App,
  { companyId = '', company: written = '', email = '', source }: Lead,
  owner: string,
): Promise<{ id: string; isNew: boolean; partnerId?: string }> {
  if (companyId && app.store.get('company', companyId)) return { id: companyId, isNew: false };
  // Their company became a partner, and is no company beside that.
  if (companyId && app.store.get('partner', companyId)) return { id: '', isNew: false, partnerId: companyId };
  const [company, domain] = [firmNamed(written), email.split('@')[1]?.toLowerCase() ?? ''];
  const idIn = (known: PartnerIndex): string =>
    (company && known.named(company)) || (domain && !isFreeMail(domain) && known.at(domain)) || '';
  const known = idIn(await app.use(companies).index());
  const partnerId = known ? '' : idIn(await partnerIndex(app.store));
  if (known || partnerId || !company) return { id: known, isNew: false, partnerId };
  // By its site the mail of the lead's colleagues is known as the firm's.
  const { dom } = _domainBrand(domain);
  const isTheirs = beginsAs(company, dom) && !isFreeMail(dom) && !_ownMailDomains(app.loadConfig()).has(dom);
  const made = {
    id: newId('Comp-'),
    companyName: company,
    name: company,
    ...(isTheirs && { companyUrl: dom }),
    ...(owner && { accountOwner: owner }),
    ...(source && { source }),
  };
  return { id: (await app.store.put('company', made)).id, isNew: true };
}

const kept = [
  ...CONTACT_CORE_FIELDS.flatMap(({ key, or = [] }) => [key, ...or]),
  'owner',
  'leadScore',
  'tags',
  'textConsent',
  'textConsentAt',
  'textConsentVia',
  'textOptOut',
  'textOptOutAt',
  'extra',
];

/** What a lead says of the person, in fields that contacts have too, and of the time before they were a contact. */
function told({ use }: App, lead: Lead, convertedAt: string): Partial<Contact> {
  const { fieldDefs } = use(columns).loadCustomColumnRegistry();
  const isKept = (key: string): boolean => kept.includes(key) || Object.hasOwn(fieldDefs, `contact:${key}`);
  const own = Object.entries(lead).filter(([key, value]) => isKept(key) && value !== undefined && value !== '');
  return { ...Object.fromEntries(own), leadId: lead.id, convertedAt, ...(lead.createdAt && { leadCreatedAt: lead.createdAt }) };
}

/** What a contact on file lacks and their lead knows; the rest stays as it is. */
async function fillFrom({ store, api }: App, found: Contact, lead: Lead, known: Partial<Contact>): Promise<void> {
  const home = found.companyId || found.partnerId ? { company: '', companyId: '', partnerId: '', partnerName: '' } : {};
  const isNews = ([key, value]: [string, unknown]): boolean => Boolean(value) && !(found[key as keyof Contact] ?? '');
  const news = Object.entries({ ...known, ...home }).filter(isNews);
  if (news.length) await store.patch('contact', found.id, Object.fromEntries(news));
  await api(bulkTags, { type: 'contact', ids: [found.id], add: tagsIn(Reflect.get(lead, 'tags')), remove: [] });
}

/** What a lead is marked with goes to its contact. Nobody is written to again because they became one. */
async function carryMarks({ store }: App, lead: Lead, contact: Contact): Promise<void> {
  if (hasOptedOut(lead) && !hasOptedOut(contact)) await store.patch('contact', contact.id, { status: 'opt-out' });
  const { hot, hotAt, hotReason } = lead;
  if (hot) await store.patch('contact', contact.id, { hot, hotAt, hotReason }, { actor: 'system' });
}

/** What somebody wrote as they came in becomes a note on their contact. */
async function keepWords({ use }: App, lead: Lead, contactId: string, convertedAt: string): Promise<void> {
  const words = lead.notes?.trim();
  if (!words || lead.converted) return;
  const sentBy = lead.webLeadId && (lead.name || lead.email);
  const said = { text: words, date: lead.createdAt ?? convertedAt, convertedFromLead: lead.id, ...(sentBy && { sentBy }) };
  await use(notes).addNoteToEntity('contact', contactId, said);
}

/** The contact that a lead is: one on file, which gets what it lacked, or a new one. */
async function contactFor(app: App, lead: Lead, about: Partial<Contact>, companyId: string): Promise<Contact> {
  const { store } = app;
  const linked = store.get('contact', lead.contactId ?? '');
  const found = linked && (lead.converted || !areOthers(lead, linked)) ? linked : await contactAt(app, lead);
  const { email = '', phone = '', jobTitle = lead.title ?? '', source = '' } = lead;
  if (found) {
    await fillFrom(app, found, lead, { ...about, phone, jobTitle, source });
    return found;
  }
  const { first, last } = splitName(lead.name || [lead.firstName, lead.lastName].filter(Boolean).join(' '));
  const person = { ...about, firstName: first, lastName: last, email, phone, jobTitle, source };
  // A lead that was kept from colleagues stays so, and one that came in for work is for them in either mode.
  const made = { id: newId('Cont-', 8), ...person, ...(lead.teamSyncOff && { teamSyncOff: true }), companyId };
  return inUsualMode(() => store.put('contact', made));
}

async function convert(app: App, lead: Lead, owner: string): Promise<LeadConverted> {
  const { store } = app;
  const company = await companyOf(app, lead, owner);
  const account = accountWith(store, company.id || company.partnerId);
  // Their address may tell of the account where the lead names none.
  const theirs = account && worksAt(account);
  const firm = { ...theirs, company: firmNamed(lead.company) || theirs?.company || '' };
  const convertedAt = new Date(app.now()).toISOString();
  const contact = await contactFor(app, lead, { ...told(app, lead, convertedAt), ...(owner && { owner }), ...firm }, company.id);
  await carryMarks(app, lead, contact);
  await keepWords(app, lead, contact.id, convertedAt);
  const done = {
    converted: true,
    convertedAt,
    contactId: contact.id,
    ...(lead.hot && { hot: false }),
    // Else they stand among the new ones for good. What a guest's status says is their event's.
    ...(!lead.eventId && !hasOptedOut(lead) && { status: convertedStatus }),
    ...(company.id && { companyId: company.id }),
  };
  await _leadCarryOver(app, { ...((await store.patch('lead', lead.id, done)) ?? lead), ...done }, contact.id);
  return { ok: true, contactId: contact.id, companyId: company.id, companyCreated: company.isNew };
}

/** Who came in twice, such as by a form and to an event, is no lead any more by either. A shared address may be another's. */
async function alsoCameAs({ store, use }: App, lead: Lead): Promise<Lead[]> {
  const known = lead.email ? (await use(addressIndex)()).withAddress(lead.email) : [];
  const name = comparableName(displayName('lead', lead));
  return known
    .flatMap(({ type, id }) => (type === 'lead' && id !== lead.id ? (store.get('lead', id) ?? []) : []))
    .filter((other) => !other.converted && comparableName(displayName('lead', other)) === name);
}

/** One after the other: two presses, or a press beside a timer, make one contact. */
export function makeLeadConversion(app: App): LeadConversion {
  let last: Promise<unknown> = Promise.resolve();
  return {
    convert(leadId, owner = '') {
      const done = last.then(async () => {
        const lead = app.store.get('lead', leadId);
        const converted = lead && (await convert(app, lead, owner));
        for (const other of lead ? await alsoCameAs(app, lead) : [])
          await convert(app, { ...other, contactId: converted?.contactId }, owner);
        return converted;
      });
      last = done.catch(() => {});
      return done;
    },
  };
}

export const answerConvert: Answered = answer(
  convertLead,
  { leadId: z.string(), owner: z.string().optional() },
  async ({ leadId, owner }, app) =>
    (await app.use(leadConversion).convert(leadId, owner)) ?? refuse(404, 'That lead is not on file any more.'),
);
