import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { nearness, placeTyped, type Location } from '#insight/maps/shared/location.ts';
import { rows } from '#book/records/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _doNotContact, mailRuleFields } from '#outreach/sequences/shared/do-not-contact.ts';
import { nearbyContacts, type NearbyContact } from '../shared/member-routes.ts';
import { memberOf } from './answer-members.ts';
import { mayBeListed } from './members.ts';

const most = 200;
const byName = new Intl.Collator();
const ofContact = ['firstName', 'lastName', 'name', 'email', 'company', 'companyId', 'jobTitle', 'title', ...mailRuleFields];
const places = ['personCity', 'person_city', 'city', 'personState', 'person_state', 'state'];
const ofCompany = ['companyName', 'companyCity', 'city', 'companyState', 'state'];

export const answerNearby: Answered = answer(
  nearbyContacts,
  { recordId: z.string(), q: z.string().optional() },
  async ({ recordId, q = '' }, app) => {
    const wanted = placeTyped(q);
    if (!wanted) return { ok: true, noGeo: true, contacts: [] };
    const members = new Set(app.store.getLinked(recordId));
    return { ok: true, ...wanted, contacts: await contactsNear(app, wanted, ({ id }) => members.has(id)) };
  },
);

/** Those who may be mailed and live, or work, near a place; the nearest first. */
export async function contactsNear(app: App, wanted: Location, isListed: (contact: AnyRecord) => boolean): Promise<NearbyContact[]> {
  const companyOf = await companiesBy(await app.use(rows).read('company', ofCompany));
  const near: NearbyContact[] = [];
  const contacts = await mayBeListed(app, 'contact', await app.use(rows).read('contact', [...ofContact, ...places]));
  await eachInSteps(contacts, (contact) => {
    if (!contact['email'] || _doNotContact(contact) || isListed(contact)) return;
    const company = companyOf(contact) ?? {};
    const own = {
      city: firstText(contact, 'personCity', 'person_city', 'city'),
      state: firstText(contact, 'personState', 'person_state', 'state'),
    };
    const theirs = { city: firstText(company, 'companyCity', 'city'), state: firstText(company, 'companyState', 'state') };
    const ownScore = nearness(wanted, own.city, own.state);
    const score = nearness(wanted, theirs.city, theirs.state);
    if (ownScore && ownScore >= score) near.push({ ...memberOf(contact), ...own, src: 'contact', score: ownScore });
    else if (score) near.push({ ...memberOf(contact), ...theirs, src: 'company', score });
  });
  return (await sortInSteps(near, (a, b) => b.score - a.score || byName.compare(a.name, b.name))).slice(0, most);
}

/** A contact names its company by its id or by its name. */
async function companiesBy(companies: readonly AnyRecord[]): Promise<(contact: AnyRecord) => AnyRecord | undefined> {
  const [ofId, ofName] = [new Map<string, AnyRecord>(), new Map<string, AnyRecord>()];
  await eachInSteps(companies, (company) => {
    ofId.set(company.id, company);
    ofName.set(firstText(company, 'companyName').toLowerCase(), company);
  });
  return (contact) => ofId.get(firstText(contact, 'companyId')) ?? ofName.get(firstText(contact, 'company').toLowerCase() || '-');
}
