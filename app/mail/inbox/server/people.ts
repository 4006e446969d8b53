/** The people on mail: what the book knows of them, making them contacts, and linking mail to them. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { everyAddress, firstAddress } from '#core/shared/header-addresses.ts';
import { newId, type AnyRecord } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { accountWith, companies, partnerIndex, worksAt } from '#book/companies/server/door.ts';
import { nameAtSite } from '#book/companies/shared/named-by-site.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { addressIndex, type Addresses } from '#book/search/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { findMail, mailFiling } from '#mail/mailbox/server/door.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { AnyMail, Email } from '#mail/mailbox/shared/message.ts';
import { _ownMailDomains, _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { zvSystemAddress } from '#mail/mailbox/shared/system-mail.ts';
import { orgRoster } from '#team/organization/shared/routes.ts';
import { addContact, enrichPeople, linkContact, type PersonInfo } from '../shared/routes.ts';
import { _inboxAddrsIn, _zvNameFlip, _zvRicherName, domainOf, nameFromLocal, writtenName } from '../shared/turns/names.ts';
import { accountAt, filingContext, parentsOf } from './lists.ts';
import { changeMail, messageIds, noAccount, noMail } from './mail.ts';

/** The names of the user's teammates by their address; none outside an organization. */
async function teammates(app: App): Promise<Map<string, string>> {
  const listed = await app.api(orgRoster, {});
  return new Map(listed.ok ? listed.people.map(({ email, name }) => [email.toLowerCase(), name]) : []);
}

function named(name: string): PersonInfo {
  const { first, last } = splitName(name);
  return { name, firstName: first, lastName: last, title: '', phone: '', status: '', contactId: '', companyId: '', team: false };
}

/** Of several records with one address the first speaks, but whichever of them must not be mailed holds a send up. */
function onFile({ store }: App, names: Addresses, email: string): PersonInfo | undefined {
  const known = names.withAddress(email);
  const records = known.flatMap(({ type, id }) => (store.get(type, id) as AnyRecord | null) ?? []);
  const [record] = records;
  if (!record) return undefined;
  const statuses = records.map((one) => (hasOptedOut(one) ? 'opt-out' : firstText(one, 'status')));
  const name = personName(record);
  const isContact = known[0]?.type === 'contact';
  const lead = isContact ? undefined : known.find(({ type, id }) => type === 'lead' && !store.get('lead', id)?.converted);
  const photo = store.get('contact_photo', record.id)?.photo || firstText(record, 'photo', 'photoUrl');
  const [phone = '', ...otherPhones] = ['phone', 'mobile', 'directPhone', 'workPhone'].flatMap((field) => firstText(record, field) || []);
  return {
    name: name.includes('@') ? '' : name,
    firstName: firstText(record, 'firstName'),
    lastName: firstText(record, 'lastName'),
    title: firstText(record, 'jobTitle', 'title'),
    phone,
    ...(otherPhones.length && { otherPhones }),
    status: ['opt-out', 'inactive'].find((status) => statuses.includes(status)) ?? statuses[0] ?? '',
    contactId: isContact ? record.id : '',
    ...(lead && { leadId: lead.id }),
    companyId: firstText(record, 'companyId', 'partnerId'),
    team: false,
    ...(photo && { photo }),
  };
}

async function whoIs(app: App, emails: string[]): Promise<Record<string, PersonInfo | null>> {
  const config = app.loadConfig();
  const [names, team, own] = [await app.use(addressIndex)(), await teammates(app), _ownMailIdentity(config).emails];
  const user = { ...named(ownName(config)), ...(config.avatar && { photo: config.avatar }) };
  const people = new Map<string, PersonInfo | null>();
  for (const email of emails.map((one) => one.trim().toLowerCase())) {
    const teammate = team.get(email);
    const person = onFile(app, names, email) ?? (own.includes(email) ? user : teammate === undefined ? null : named(teammate));
    people.set(email, person && { ...person, team: team.has(email) });
    await pause();
  }
  return Object.fromEntries(people);
}

async function colleaguesOf({ use, loadConfig }: App, domain: string): Promise<string> {
  const filing = use(mailFiling);
  return filing.accountOfColleagues(domain, await filing._mailCtxCached(loadConfig()));
}

/** The user's own choice counts first, then the address's domain, the firm that is named and who else writes from there, then the account in view. A firm that is not on file is made. */
async function accountFor(
  app: App,
  email: string,
  hint: string,
  { explicitHint: isChosen, company = '', mode = 'work', source = 'inbox' }: NonNullable<(typeof addContact)['sent']>,
): Promise<string> {
  const firm = company.trim();
  const domain = domainOf(email);
  const { dom } = _domainBrand(domain);
  const isOwn = _ownMailDomains(app.loadConfig()).has(dom) && !isFreeMail(dom);
  const index = await app.use(companies).index();
  const byName = firm && (index.named(firm) ? index.onlyNamed(firm) : (await partnerIndex(app.store)).named(firm));
  const sure = (isChosen && hint) || accountAt(await filingContext(app), domain) || byName;
  const known = sure || (isOwn ? '' : (await colleaguesOf(app, dom)) || hint);
  if (known || isOwn || isFreeMail(dom)) return known;
  const companyName = firm || nameAtSite(dom, ...(await latestFrom(app, email)).slice(0, 5).map(({ body }) => body));
  const made = { companyName, companyUrl: dom, ...(!firm && { _namedBySite: true }), ...madeIn(mode, 'company') };
  return (await app.store.put('company', { id: newId('Comp-', 8), ...made, source })).id;
}

function summaryOf({ store }: App, contact: Contact): { id: string; name: string; companyId: string; company: string } {
  const companyId = contact.companyId || contact.partnerId || '';
  return { id: contact.id, name: personName(contact), companyId, company: accountWith(store, companyId)?.name ?? contact.company ?? '' };
}

async function latestFrom({ store }: App, email: string): Promise<Email[]> {
  const mails = await store.find('email', { addr: email, dir: 'in' });
  return mails.toSorted((a, b) => (b.date ?? '').localeCompare(a.date ?? ''));
}

/** What somebody's own mail calls them, the latest first. */
async function nameInMail(app: App, email: string): Promise<string> {
  return (
    (await latestFrom(app, email))
      .map(({ from }) => (_inboxAddrsIn(from)[0] === email ? _zvNameFlip(writtenName(from), email) : ''))
      .find(Boolean) ?? ''
  );
}

/** Whether a mail reports that one to this address could not be delivered. */
function isBounceFor(mail: AnyMail, email: string): boolean {
  const isReport = mail.isBounce || mail.dsnText || /^(?:mailer-daemon|postmaster)@/.test(firstAddress(mail.from ?? ''));
  return Boolean(isReport && `${mail.dsnText ?? ''} ${mail.body ?? ''}`.toLowerCase().match(everyAddress)?.includes(email.toLowerCase()));
}

const newContact = {
  email: z.string(),
  name: z.string(),
  companyId: z.string().optional(),
  jobTitle: z.string().optional(),
  phone: z.string().optional(),
  mobile: z.string().optional(),
  company: z.string().optional(),
  explicitHint: z.boolean().optional(),
  mode: z.string().optional(),
  source: z.string().optional(),
};
const linked = z.union([z.object({ emailIds: messageIds }), z.object({ emailId: z.string() })]).and(z.object({ contactId: z.string() }));

export const peopleRoutes: Answered[] = [
  answer(enrichPeople, { emails: z.array(z.string()).max(2000) }, async ({ emails }, app) => {
    const people = await whoIs(app, emails);
    const accounts = Object.values(people).flatMap((person) => person?.companyId || []);
    return { ok: true, people, companyParents: parentsOf(app, accounts) };
  }),
  answer(addContact, newContact, async (sent, app) => {
    const { store } = app;
    const { mode = 'work' } = sent;
    const email = firstAddress(sent.email);
    if (!email) return refuse(400, `“${sent.email}” is no email address.`);
    if (zvSystemAddress(email)) return refuse(400, `${email} belongs to zovira’s own services, and to no person.`);
    const hint = accountWith(store, sent.companyId ?? '') ? (sent.companyId ?? '') : '';
    if (sent.explicitHint && sent.companyId && !hint) return noAccount();
    const existing = async (): Promise<Contact | null> =>
      store.get('contact', (await app.use(addressIndex)()).withAddress(email).find(({ type }) => type === 'contact')?.id ?? '');
    const accountId = (await existing()) ? '' : await accountFor(app, email, hint, sent);
    const [spelled, given] = [nameFromLocal(email), sent.name.includes('@') ? '' : sent.name.trim()];
    const isWhole = given !== spelled && given.includes(' ');
    const name = isWhole ? given : _zvRicherName(given === spelled ? '' : given, await nameInMail(app, email)) || spelled;
    // Asked again: a second press may have made the contact meanwhile.
    const before = await existing();
    if (before) return { ok: true, already: true, contact: summaryOf(app, before) };
    const { first, last } = splitName(name);
    const account = accountWith(store, accountId);
    // A place that mail alone told of would count as a customer once it has people.
    if (mode === 'life' && account?.type === 'company' && app.use(wall)._sideOf(accountId) === 'life')
      await store.patch('company', accountId, { space: 'life' });
    const contact = await store.put('contact', {
      id: newId('Cont-', 8),
      firstName: first,
      lastName: last,
      email,
      jobTitle: sent.jobTitle ?? '',
      ...(sent.phone && { phone: sent.phone }),
      ...(sent.mobile && { mobile: sent.mobile }),
      source: sent.source ?? 'inbox',
      ...(account ? worksAt(account) : madeIn(mode, 'contact')),
    });
    if (account) await store.link(accountId, contact.id);
    return { ok: true, already: false, contact: summaryOf(app, contact) };
  }),
  answer(linkContact, linked, async (sent, app) => {
    const contact = app.store.get('contact', sent.contactId);
    if (!contact) return refuse(404, 'That contact is not on file any more.');
    const ids = 'emailIds' in sent ? sent.emailIds : [sent.emailId];
    const bouncedGuess = ids.some((id) => isBounceFor(findMail(app.store, id)?.mail ?? { id }, contact.email ?? ''));
    const companyId = contact.companyId || contact.partnerId;
    const { found } = await changeMail(app, ids, (mail) => ({ contactId: contact.id, ...(!mail.companyId && companyId && { companyId }) }));
    if (!found) return noMail();
    const contactEmailIsGuess = Boolean(contact.emailIsGuess || contact.emailGuessed);
    return { ok: true, contactName: personName(contact), linkedCount: found, bouncedGuess, contactEmailIsGuess };
  }),
];
