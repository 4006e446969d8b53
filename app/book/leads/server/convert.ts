/** A lead becomes a contact, and what was kept of it goes along. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { inUsualMode } from '#core/server/caller-mark.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { newId, tableName } from '#core/shared/records.ts';
import { accountWith, companies, type PartnerIndex, partnerIndex, worksAt } from '#book/companies/server/door.ts';
import { firmNamed } from '#book/companies/shared/company-name.ts';
import { beginsAs } from '#book/companies/shared/named-by-site.ts';
import { contactAt } from '#book/contacts/server/door.ts';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { CONTACT_CORE_FIELDS } from '#book/contacts/shared/core-fields.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { areOthers } from '#book/contacts/shared/same-person.ts';
import { savePhoto } from '#book/contacts/shared/photo-routes.ts';
import { belongsTo } from '#book/deals/shared/belongs-to.ts';
import { refileDocument } from '#book/documents/shared/document.ts';
import { lists } from '#book/lists/server/door.ts';
import { notes } from '#book/notes/server/door.ts';
import { columns } from '#book/records/server/door.ts';
import { bulkTags } from '#book/records/shared/bulk-routes.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { tagsIn } from '#book/records/shared/tags.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _ownMailDomains } from '#mail/mailbox/shared/own-mail.ts';
import { enrolment } from '#outreach/sequences/server/door.ts';
import { convertLead, type LeadConverted } from '../shared/convert.ts';
import type { Lead } from '../shared/lead.ts';
import { leadActivities, leadConversion, type LeadConversion } from './door.ts';

export interface CarriedOver {
  movedNotes: number;
  movedMail: number;
}

/** What a lead's status says once they are a contact. */
export const convertedStatus = 'Converted';
const bySystem = { actor: 'system' };
/** Runs a part of the work; what fails is logged, and leaves the rest. */
type Attempt = (work: () => unknown) => Promise<boolean>;

async function moveNotes({ store }: App, lead: Lead, contactId: string, attempt: Attempt): Promise<number> {
  const fields = { entityType: 'contact', entityId: contactId, convertedFromLead: lead.id };
  let moved = 0;
  for (const { id } of await store.find('note', { entityType: 'lead', entityId: lead.id }))
    if (await attempt(() => store.patch('note', id, fields as object, bySystem))) moved += 1;
  return moved;
}

async function moveSentMail({ store }: App, lead: Lead, contactId: string, attempt: Attempt): Promise<number> {
  let moved = 0;
  for (const table of ['email_send', 'scheduled_email'] as const)
    for (const { id } of await store.find(table, { contactId: lead.id }))
      if (await attempt(() => store.patch(table, id, { contactId }))) moved += 1;
  return moved;
}

async function moveReceivedMail({ store }: App, lead: Lead, contactId: string, attempt: Attempt): Promise<number> {
  const address = lead.email?.trim().toLowerCase();
  const own: string[] = [];
  await eachInSteps(address ? await store.findAny('email', { addr: [address], to: [address] }) : [], (mail) => {
    // Mail that another contact claims is never taken over.
    if (!mail.contactId && String(mail.addr || mail.to).toLowerCase() === address) own.push(mail.id);
  });
  let moved = 0;
  for (const id of own) if (await attempt(() => store.patch('email', id, { contactId }, bySystem))) moved += 1;
  return moved;
}

/** The opens and clicks of their mails. */
async function moveTracking({ store }: App, lead: Lead, contactId: string): Promise<void> {
  for (const { id } of await store.find('email_track', { contactId: lead.id }))
    await store.patch('email_track', id, { contactId }, bySystem);
  const theirs = { contactId, entityType: 'contact', entityId: contactId };
  for (const { id } of await store.findAny('engagement_signal', { contactId: [lead.id], entityId: [lead.id] }))
    await store.patch('engagement_signal', id, theirs, bySystem);
}

/** What is proposed for the lead and waits for a yes. */
async function moveProposals({ store }: App, lead: Lead, contactId: string): Promise<void> {
  const record = { entityType: 'contact', entityId: contactId };
  for (const { id, entityType } of await store.find('automation_pending', { entityId: lead.id, status: 'pending', ruleId: 'qvl' }))
    if (entityType === 'lead') await store.patch('automation_pending', id, record, bySystem);
}

/** What was written for the lead and has not left names the lead as its record. */
async function moveDrafts({ store }: App, lead: Lead, contactId: string): Promise<void> {
  const contactEmail = [lead.email?.trim().toLowerCase(), lead.email].flatMap((one) => one || []);
  for (const row of await store.findAny('email_send', { contactEmail })) {
    const { id, entityId } = row as typeof row & { entityId?: string };
    if (entityId === lead.id) await store.patch('email_send', id, { contactId, entityType: 'contact', entityId: contactId } as object);
  }
}

async function movePhoto(app: App, lead: Lead, contactId: string): Promise<void> {
  const photo = firstText(lead, 'photo');
  if (photo && !app.store.get('contact_photo', contactId)) await app.api(savePhoto, { id: contactId, photo });
}

async function moveDocuments(app: App, lead: Lead, contactId: string): Promise<void> {
  for (const { id: docId } of await app.store.find('document', { entityType: 'lead', entityId: lead.id }))
    await app.api(refileDocument, { docId, entityType: 'contact', entityId: contactId });
}

/** Only contacts of a list are mailed. */
async function moveToLists({ store, use }: App, lead: Lead, contactId: string): Promise<void> {
  const types = use(lists)._listTypes().map(tableName);
  for (const other of store.getLinked(lead.id).filter((id) => types.some((type) => store.get(type, id)))) {
    await store.link(other, contactId);
    await store.unlink(other, lead.id);
  }
}

/** A rule may have opened a deal for them, which names neither person nor account yet. */
async function nameOnDeals({ store }: App, lead: Lead, contactId: string): Promise<void> {
  const record = store.get('contact', contactId);
  for (const other of record ? store.getLinked(lead.id) : []) {
    const deal = store.get('opportunity', other);
    if (!record || !deal || deal.contactId || deal.companyId) continue;
    await store.patch('opportunity', other, belongsTo({ type: 'contact', id: contactId, record }), bySystem);
    await store.link(record.companyId || contactId, other);
  }
}

/** May run any number of times: what has moved is the lead's no more. Each step fails on its own. */
export async function _leadCarryOver(app: App, lead: Lead, contactId: string): Promise<CarriedOver> {
  const moved = { movedNotes: 0, movedMail: 0 };
  if (!lead.id || !contactId) return moved;
  const attempt: Attempt = async (work) => {
    try {
      await work();
      return true;
    } catch (error) {
      app.log(`[leads] ${lead.id} was not carried over whole: ${reasonOf(error)}`);
      return false;
    }
  };
  await attempt(async () => (moved.movedNotes = await moveNotes(app, lead, contactId, attempt)));
  await attempt(async () => (moved.movedMail += await moveSentMail(app, lead, contactId, attempt)));
  await attempt(() => app.use(enrolment).settleMerged(contactId));
  for (const move of [moveTracking, moveProposals, moveDrafts]) await attempt(() => move(app, lead, contactId));
  await attempt(async () => (moved.movedMail += await moveReceivedMail(app, lead, contactId, attempt)));
  await attempt(() => app.use(leadActivities).carry(lead, contactId));
  for (const move of [movePhoto, moveDocuments, moveToLists, nameOnDeals]) await attempt(() => move(app, lead, contactId));
  for (const other of [lead.companyId, lead.eventId, lead.id]) if (other) await attempt(() => app.store.link(other, contactId));
  return moved;
}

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

async function convert(app: App, lead: Lead, owner: string): Promise<LeadConverted> {
  const { store } = app;
  const company = await companyOf(app, lead, owner);
  const linked = store.get('contact', lead.contactId ?? '');
  const found = linked && (lead.converted || !areOthers(lead, linked)) ? linked : await contactAt(app, lead);
  const { email = '', phone = '', jobTitle = lead.title ?? '', source = '' } = lead;
  const convertedAt = new Date(app.now()).toISOString();
  const account = accountWith(store, company.id || company.partnerId);
  // Their address may tell of the account where the lead names none.
  const theirs = account && worksAt(account);
  const firm = { ...theirs, company: firmNamed(lead.company) || theirs?.company || '' };
  const about = { ...told(app, lead, convertedAt), ...(owner && { owner }), ...firm };
  if (found) await fillFrom(app, found, lead, { ...about, phone, jobTitle, source });

  const { first, last } = splitName(lead.name || [lead.firstName, lead.lastName].filter(Boolean).join(' '));
  const person = { ...about, firstName: first, lastName: last, email, phone, jobTitle, source };
  // A lead that was kept from colleagues stays so, and one that came in for work is for them in either mode.
  const made = { id: newId('Cont-', 8), ...person, ...(lead.teamSyncOff && { teamSyncOff: true }), companyId: company.id };
  const contact = found || (await inUsualMode(() => store.put('contact', made)));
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
