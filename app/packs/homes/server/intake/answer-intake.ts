import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { greetedAs } from '#book/contacts/shared/called-name.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { turns } from '#zones/hub/server/door.ts';
import { mailButton, mailPage } from '#zones/mails/shared/markup.ts';
import { addPerson, intakeEmail, intakeSent, type AddPerson } from '../../shared/intake.ts';
import { homeLabel, isOnMarket } from '../../shared/listing.ts';
import { contactIndex } from '../contact-index.ts';
import { searches } from '../matching/searches.ts';
import { ownContact } from '../own-contact.ts';
import { makeIntake, sellersHome, valueOf } from './forms.ts';

/** Somebody with this address or number is on file already more often than not. */
async function personOf(app: App, { contactId, person = {} }: AddPerson): Promise<Contact | undefined> {
  const { firstName, lastName, email, phone } = person;
  const index = await app.use(contactIndex)();
  const known = contactId || (email && index.byEmail(email)) || (!email && phone && index.byPhone(phone, firstName));
  const given = Object.entries({ firstName, lastName, email, phone }).flatMap(([field, value]) =>
    text(value) ? [[field, text(value)] as const] : [],
  );
  const contact = app.store.get('contact', known || '');
  if (!contact)
    return !known && given.length ? app.store.put('contact', { id: newId('Contact-'), ...Object.fromEntries(given) }) : undefined;
  // Their new number is worth keeping; what is on file is not written over.
  const missing = given.filter(([field]) => !firstText(contact, field));
  return missing.length ? ((await app.store.patch('contact', contact.id, Object.fromEntries(missing))) ?? undefined) : contact;
}

/** What was typed, as its fields keep it. */
function readTyped(typed: object = {}): { [field: string]: string | number } {
  const read = Object.entries(typed).map(([field, said]) => [field, valueOf(field, text(said))] as const);
  return Object.fromEntries(read.filter(([, value]) => value !== ''));
}

async function addHome(app: App, seller: Contact, { property, listing }: AddPerson): Promise<void> {
  const { store } = app;
  const facts = readTyped(property);
  const address = text(facts['address']);
  if (!address) return;
  const home = await sellersHome(app, seller, facts);
  if (!listing) return;
  const me = await ownContact(app);
  const isOurs = (one: object): boolean => ['', `contact:${me?.id}`].includes(firstText(one, 'listingAgentRef', 'listingAgent'));
  // A home that the user offers already is not offered twice.
  const offered = (await store.find('on_market', { propertyRef: `property:${home.id}` })).find((one) => isOnMarket(one) && isOurs(one));
  const named = { seller: displayName('contact', seller), sellerRef: `contact:${seller.id}` };
  if (offered && !firstText(offered, 'seller', 'sellerRef')) await store.patch('on_market', offered.id, named);
  const made =
    offered ??
    (await store.put('on_market', {
      id: newId('On_market-'),
      name: `${homeLabel({}, home) || address} — Listing`,
      property: homeLabel({}, home) || address,
      propertyRef: `property:${home.id}`,
      listingStatus: 'Coming soon',
      listDate: localDay(new Date(app.now())),
      ...named,
      ...(me && { listingAgent: displayName('contact', me), listingAgentRef: `contact:${me.id}` }),
    }));
  for (const id of [home.id, seller.id]) await store.link(made.id, id);
}

const fields = z.record(z.string(), z.unknown()).optional();
const word = z.string().optional();

export const answerIntake: Answered[] = [
  answer(
    addPerson,
    {
      kind: z.enum(['buyer', 'seller']),
      contactId: word,
      person: z.object({ firstName: word, lastName: word, email: word, phone: word }).optional(),
      form: z.boolean().optional(),
      profile: fields,
      home: z.enum(['ask', 'none', 'known']).optional(),
      property: fields,
      listing: z.boolean().optional(),
    },
    async (sent, app) => {
      // In turn, so that two presses add nobody twice.
      const contact = await app.use(turns)('add person', () => personOf(app, sent));
      if (!contact) return refuse(400, 'Say who it is: a name, an email address or a phone number.');
      const { _bnNeedsForContact, _bnCreateFor } = app.use(searches);
      if (sent.kind === 'buyer') {
        const wishes = readTyped(sent.profile);
        const [need] = await _bnNeedsForContact(contact.id);
        if (need) await app.store.patch('buyer_need', need.id, { searchStatus: 'Active', closedAt: '', ...wishes });
        else await _bnCreateFor(contact, wishes);
      } else if (sent.home === 'known') await addHome(app, contact, sent);
      const added = { ok: true as const, contactId: contact.id, contactName: displayName('contact', contact), email: text(contact.email) };
      if (!sent.form) return added;
      try {
        const { id, url = '' } = await makeIntake(app, contact, sent.kind);
        return { ...added, form: { id, url } };
      } catch (error) {
        // The person is added all the same.
        return { ...added, formError: reasonOf(error) };
      }
    },
  ),
  answer(intakeEmail, { id: z.string() }, ({ id }, app) => {
    const form = app.store.get('intake_form', id);
    const contact = form && app.store.get('contact', form.contactId ?? '');
    if (!form?.url || !contact) return refuse(404, 'That form is not on file any more.');
    const isSeller = form.kind === 'seller';
    const subject = isSeller ? 'A few quick questions about your home' : 'A few quick questions about what you’re looking for';
    const why = isSeller ? 'Your answers help me price it and plan the sale.' : 'Your answers help me send you the right homes.';
    const [hello, name] = [`Hi ${greetedAs(contact) || 'there'},`, ownName(app.loadConfig())];
    const body = [hello, `${why} It takes about two minutes, and you can leave out what you like.`];
    const html = `${body.map((line) => `<p>${xmlText(line)}</p>`).join('')}<p>${mailButton('Answer the questions', form.url)}</p><p>${xmlText(name)}</p>`;
    return { ok: true, to: text(contact.email), subject, html: mailPage(html, 'intake'), text: [...body, form.url, name].join('\n\n') };
  }),
  answer(intakeSent, { id: z.string(), to: z.string() }, async ({ id, to }, app) => {
    const stored = await app.store.patch('intake_form', id, { sentAt: new Date(app.now()).toISOString(), sentTo: to });
    return stored ? { ok: true } : refuse(404, 'That form is not on file any more.');
  }),
];
