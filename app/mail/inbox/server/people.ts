/** The people on mail: what the book knows of them, and linking mail to them. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { everyAddress, firstAddress } from '#core/shared/header-addresses.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { ownName } from '#core/shared/self.ts';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { addressIndex, type Addresses } from '#book/search/server/door.ts';
import { findMail } from '#mail/mailbox/server/door.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { orgRoster } from '#team/organization/shared/routes.ts';
import { enrichPeople, linkContact, type PersonInfo } from '../shared/routes.ts';
import { domainOf } from '../shared/turns/names.ts';
import { answerAddContact } from './add-contact.ts';
import { accountAt, filingContext, parentsOf } from './lists.ts';
import { changeMail, messageIds, noMail } from './mail.ts';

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

/** Whether a mail reports that one to this address could not be delivered. */
function isBounceFor(mail: AnyMail, email: string): boolean {
  const isReport = mail.isBounce || mail.dsnText || /^(?:mailer-daemon|postmaster)@/.test(firstAddress(mail.from ?? ''));
  return Boolean(isReport && `${mail.dsnText ?? ''} ${mail.body ?? ''}`.toLowerCase().match(everyAddress)?.includes(email.toLowerCase()));
}

const linked = z.union([z.object({ emailIds: messageIds }), z.object({ emailId: z.string() })]).and(z.object({ contactId: z.string() }));

/** What the accounts are called whose people have these addresses, by domain. */
async function accountNames(app: App, emails: readonly string[]): Promise<Record<string, string>> {
  const context = await filingContext(app);
  const nameOf = (domain: string): string | undefined => context.maps.byId.get(accountAt(context, domain))?.name;
  return onlyFilled(Object.fromEntries([...new Set(emails.map(domainOf))].map((domain) => [domain, nameOf(domain)])));
}

export const peopleRoutes: Answered[] = [
  answer(enrichPeople, { emails: z.array(z.string()).max(2000) }, async ({ emails }, app) => {
    const people = await whoIs(app, emails);
    const accounts = Object.values(people).flatMap((person) => person?.companyId || []);
    return { ok: true, people, companyParents: parentsOf(app, accounts), domainCompany: await accountNames(app, emails) };
  }),
  answerAddContact,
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
