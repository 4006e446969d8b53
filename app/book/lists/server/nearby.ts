import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { nearness, placeTyped, type Location } from '#insight/maps/shared/location.ts';
import { rows } from '#book/records/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _doNotContact, mailRuleFields } from '#outreach/sequences/shared/do-not-contact.ts';
import { nearbyContacts, type NearbyContact } from '../shared/member-routes.ts';
import { memberOf } from './answer-members.ts';
import { mayBeListed } from './members.ts';

const most = 200;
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
  const companyOf = companiesBy(await app.use(rows).read('company', ofCompany));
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
  return near.sort((a, b) => b.score - a.score || a.name.localeCompare(b.name)).slice(0, most);
}

/** A contact names its company by its id or by its name. */
function companiesBy(companies: readonly AnyRecord[]): (contact: AnyRecord) => AnyRecord | undefined {
  const byId = new Map(companies.map((company) => [company.id, company]));
  const byName = new Map(companies.map((company) => [firstText(company, 'companyName').toLowerCase(), company]));
  return (contact) => byId.get(firstText(contact, 'companyId')) ?? byName.get(firstText(contact, 'company').toLowerCase() || '-');
}
