/** Making a contact of whoever is on a mail: what they are called, and whose account they belong to. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { newId } from '#core/shared/records.ts';
import { accountWith, companies, partnerIndex, worksAt } from '#book/companies/server/door.ts';
import { nameAtSite } from '#book/companies/shared/named-by-site.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { mailFiling } from '#mail/mailbox/server/door.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { Email } from '#mail/mailbox/shared/message.ts';
import { _ownMailDomains } from '#mail/mailbox/shared/own-mail.ts';
import { zvSystemAddress } from '#mail/mailbox/shared/system-mail.ts';
import { addContact } from '../shared/routes.ts';
import { _inboxAddrsIn, _zvNameFlip, _zvRicherName, domainOf, nameFromLocal, writtenName } from '../shared/turns/names.ts';
import { accountAt, filingContext } from './lists.ts';
import { noAccount } from './mail.ts';

type NewContact = NonNullable<(typeof addContact)['sent']>;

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

/** What the user typed, where that is a whole name; else the richest of it, of what their mail calls them and of what the address spells. */
async function nameFor(app: App, email: string, typed: string): Promise<string> {
  const spelled = nameFromLocal(email);
  const given = typed.includes('@') || typed.trim() === spelled ? '' : typed.trim();
  if (given.includes(' ')) return given;
  return _zvRicherName(given, await nameInMail(app, email)) || spelled;
}

async function colleaguesOf({ use, loadConfig }: App, domain: string): Promise<string> {
  const filing = use(mailFiling);
  return filing.accountOfColleagues(domain, await filing._mailCtxCached(loadConfig()));
}

async function accountNamed({ use, store }: App, firm: string): Promise<string | undefined> {
  const index = await use(companies).index();
  return index.named(firm) ? index.onlyNamed(firm) : (await partnerIndex(store)).named(firm);
}

/**
 * The user's own choice counts first, then the address's domain, the firm that is named and who else writes from there, then the
 * account in view. A firm that is not on file is made.
 */
async function accountFor(
  app: App,
  email: string,
  inView: string,
  { explicitHint: isChosen, company = '', mode = 'work', source }: NewContact,
) {
  if (isChosen && inView) return inView;
  const [firm, domain] = [company.trim(), domainOf(email)];
  const known = accountAt(await filingContext(app), domain) || (firm && (await accountNamed(app, firm)));
  if (known) return known;
  const { dom } = _domainBrand(domain);
  const isOwn = _ownMailDomains(app.loadConfig()).has(dom) && !isFreeMail(dom);
  if (isOwn) return '';
  const near = (await colleaguesOf(app, dom)) || inView;
  if (near || isFreeMail(dom)) return near;
  const companyName = firm || nameAtSite(dom, ...(await latestFrom(app, email)).slice(0, 5).map(({ body }) => body));
  const made = { companyName, companyUrl: dom, ...(!firm && { _namedBySite: true }), ...madeIn(mode, 'company') };
  return (await app.store.put('company', { id: newId('Comp-', 8), ...made, source })).id;
}

async function contactAt({ store, use }: App, email: string): Promise<Contact | null> {
  const known = (await use(addressIndex)()).withAddress(email);
  return store.get('contact', known.find(({ type }) => type === 'contact')?.id ?? '');
}

function summaryOf({ store }: App, contact: Contact): { id: string; name: string; companyId: string; company: string } {
  const companyId = contact.companyId || contact.partnerId || '';
  return { id: contact.id, name: personName(contact), companyId, company: accountWith(store, companyId)?.name ?? contact.company ?? '' };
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

export const answerAddContact: Answered = answer(addContact, newContact, async (sent, app) => {
  const { store } = app;
  const { mode = 'work', source = 'inbox', jobTitle = '', phone, mobile } = sent;
  const email = firstAddress(sent.email);
  if (!email) return refuse(400, `“${sent.email}” is no email address.`);
  if (zvSystemAddress(email)) return refuse(400, `${email} belongs to zovira’s own services, and to no person.`);
  const inView = accountWith(store, sent.companyId ?? '') ? (sent.companyId ?? '') : '';
  if (sent.explicitHint && sent.companyId && !inView) return noAccount();

  const isKnown = Boolean(await contactAt(app, email));
  const accountId = isKnown ? '' : await accountFor(app, email, inView, { ...sent, mode, source });
  const name = isKnown ? '' : await nameFor(app, email, sent.name);
  // Asked again: a second press may have made the contact meanwhile.
  const existing = await contactAt(app, email);
  if (existing) return { ok: true, already: true, contact: summaryOf(app, existing) };

  const account = accountWith(store, accountId);
  // A place that mail alone told of would count as a customer once it has people.
  if (mode === 'life' && account?.type === 'company' && app.use(wall)._sideOf(accountId) === 'life')
    await store.patch('company', accountId, { space: 'life' });
  const { first: firstName, last: lastName } = splitName(name);
  const contact = await store.put('contact', {
    id: newId('Cont-', 8),
    firstName,
    lastName,
    email,
    jobTitle,
    ...(phone && { phone }),
    ...(mobile && { mobile }),
    source,
    ...(account ? worksAt(account) : madeIn(mode, 'contact')),
  });
  if (account) await store.link(accountId, contact.id);
  return { ok: true, already: false, contact: summaryOf(app, contact) };
});
