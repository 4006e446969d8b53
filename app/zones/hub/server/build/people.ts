// Who is on a zone, and the personal link of each.
import type { App } from '#core/server/app.ts';
import { companies } from '#book/companies/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { PartnerPerson, PublishBody, Viewer, Viewers, ZonePayload } from '../../shared/payload.ts';
import { referenced } from './references.ts';

const mostOfTeam = 25;
const plain = (text = ''): string => text.trim().toLowerCase();

/** A picture's address, or nothing. */
export function pictureAddress(given: string = ''): string {
  const text = given.trim();
  return text.startsWith('//') ? `https:${text}` : /^(https?:\/\/|data:image\/)/i.test(text) ? text : '';
}

/** The picture that the user gave a contact, else the one that came with them. */
function photoOf({ store }: App, id = '', given = ''): string {
  return pictureAddress(store.get('contact_photo', id)?.photo || given);
}

const logoOf = (record: object | null): string => pictureAddress(firstText(record ?? {}, 'companyLogo', 'logoUrl', 'logo'));

/** The logo of the company that a partner's row names, by its id or its name. */
async function _coLogoFor(app: App, partner: object): Promise<string> {
  const name = firstText(partner, 'company', 'companyName');
  const byId = app.store.get('company', firstText(partner, 'companyId'));
  const named =
    !byId && name
      ? (
          await app
            .use(companies)
            .index()
            .catch(() => undefined)
        )?.named(name)
      : undefined;
  return logoOf(byId ?? app.store.get('company', named ?? ''));
}

/** An id names a partner's person, or the partner itself. */
async function partnerOf(app: App, id: string): Promise<(PartnerPerson & { id: string })[]> {
  const person = app.store.get('contact', id);
  const firm = app.store.get('partner', person ? (person.partnerId ?? '') : id);
  const record = person ?? firm;
  if (!record) return [];
  const org = firm ? firstText(firm, 'companyName', 'company', 'name') : firstText(record, 'partnerName', 'company');
  const logo = logoOf(firm) || (await _coLogoFor(app, { companyId: firstText(record, 'companyId'), company: org }));
  const name = person ? displayName('contact', person) : firstText(record, 'name') || org;
  return [
    {
      id,
      org,
      logo,
      name,
      jobTitle: firstText(record, 'jobTitle'),
      email: firstText(record, 'email'),
      photo: photoOf(app, id, firstText(record, 'photo', 'photoUrl')),
    },
  ];
}

type People = Pick<ZonePayload, 'contacts' | 'contactIds' | 'team' | 'partners' | 'partnerIds' | 'viewers'>;

/** No phone number is published. */
export async function peopleOf(app: App, body: PublishBody, known: Viewers, isPreview: boolean): Promise<People> {
  const { partnerIds } = body;
  // The form may have been open since before somebody's address was corrected.
  const contacts = (body.contacts ?? []).map((one) => ({ ...one, email: app.store.get('contact', one.id ?? '')?.email || one.email }));
  const own = plain(app.loadConfig().userEmail);
  const team = (body.team ?? []).slice(0, mostOfTeam).map(({ name = '', role = '', email = '' }) => ({ name, role, email }));
  const partners = (await Promise.all((partnerIds ?? []).map((id) => partnerOf(app, id)))).flat();
  const readers: Viewer[] = [
    ...contacts.map(({ id, name, email, jobTitle }) => ({ id: id || plain(email || name), name, email, role: jobTitle, kind: 'buyer' })),
    ...team.map((one) => ({
      id: `team:${plain(one.email || one.name)}`,
      ...one,
      kind: 'team',
      internal: own !== '' && plain(one.email) === own,
    })),
    ...partners
      .filter(({ email, name, org }) => email || name !== org)
      .map(({ id, name, email, jobTitle }) => ({ id, name, email, role: jobTitle, kind: 'partner' })),
  ];
  return {
    contacts: contacts.map(({ id, name = '', email = '', jobTitle = '', photo }) => ({
      name,
      email,
      jobTitle,
      photo: photoOf(app, id, photo) || undefined,
    })),
    contactIds: contacts.flatMap(({ id }) => id || []),
    team,
    partners: partners.map(({ org, logo, name, jobTitle, email, photo }) => ({ org, logo, name, jobTitle, email, photo })),
    partnerIds,
    viewers: referenced(readers, known, isPreview),
  };
}
