// The people of a zone, by company.
import { html, type Html } from '#core/page/html.ts';
import { telOf } from '#book/records/shared/phone-number.ts';
import type { PartnerPerson, ZonePayload, ZonePerson } from '#zones/hub/shared/payload.ts';
import { avatar, card, escHref, mailAddress, mark, portrait, type Content, type Markup } from '../base/markup.ts';

export interface Party {
  org: string;
  logo?: string;
  people: ZonePerson[];
}

function partnerParties(partners: readonly PartnerPerson[]): Party[] {
  const parties = new Map<string, Party>();
  for (const { org: named, logo, name = '', email, jobTitle = '', photo } of partners) {
    const org = named || 'Partner';
    const party = parties.get(org) ?? { org, people: [] };
    parties.set(org, party);
    party.logo ||= logo;
    // The company's own record only lends its logo.
    if (!email && name.trim().toLowerCase() === org.toLowerCase()) continue;
    party.people.push({ name, email, photo, jobTitle: /^Partner(?: team)?$/.test(jobTitle.trim()) ? '' : jobTitle });
  }
  return [...parties.values()];
}

/** The seller's side, the customer's, then the partners'; none without people. */
export function partiesOf({
  sharedBy = {},
  team = [],
  contacts = [],
  partners = [],
  companyName,
  logoMine,
  logoTheirs,
}: ZonePayload): Party[] {
  const own: ZonePerson[] = team.map(({ name, email, role }) => ({ name, email, jobTitle: role }));
  const listed = own.find(({ name, email }) => (email ? email.toLowerCase() === sharedBy.email?.toLowerCase() : name === sharedBy.name));
  if (listed) listed.phone = sharedBy.phone;
  else if (sharedBy.name) own.unshift(sharedBy);
  const parties = [
    { org: sharedBy.company || 'The team', logo: logoMine, people: own },
    { org: companyName || 'Your team', logo: logoTheirs, people: contacts },
    ...partnerParties(partners),
  ];
  return parties.filter(({ people }) => people.length);
}

export function personName({ name, email }: ZonePerson): Html {
  return email ? html`<a href="${escHref(mailAddress(email))}">${name || email}</a>` : html`<b>${name}</b>`;
}

export function personRow(person: ZonePerson, icons?: Content): Html {
  return html`<div class="zp-person">${avatar(person.name || person.email, person.photo)}<div>${personName(person)}<small>${person.jobTitle}</small></div>${icons}</div>`;
}

/** A phone number never shows as text. */
export function _conRow(person: ZonePerson): Html {
  const { name = '', email, phone = '' } = person;
  const icon = (shape: 'mail' | 'call', words: string, address: string): Html =>
    html`<a class="zp-icon" href="${escHref(address)}" title="${words}" aria-label="${words}">${mark(shape)}</a>`;
  return personRow(person, [
    email && icon('mail', `Email ${name}`, mailAddress(email)),
    /(?:\d\D*){6}/.test(phone) && icon('call', `Call ${name}`, telOf(phone)),
  ]);
}

export function partyHead(org: string, logo?: string): Html {
  return html`<h4 class="zp-label zp-row">${portrait(logo, 'zp-party-logo')}${org}</h4>`;
}

export function contactsFooter(payload: ZonePayload): Markup {
  if (payload.showContacts === false) return '';
  return card(
    'Contacts',
    partiesOf(payload).map(({ org, logo, people }) => [partyHead(org, logo), people.map(_conRow)]),
  );
}
