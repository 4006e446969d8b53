import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import { companyContacts } from '#book/contacts/shared/people-routes.ts';
import { suggestAddresses } from '#book/contacts/shared/address-routes.ts';
import { _zvLiKnown } from '#book/contacts/shared/linkedin-message.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { ask } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import type { Call } from '#core/page/html.ts';
import type { CardContext } from '#core/page/sections.ts';
import { invitableEvents } from '#outreach/sequences/shared/invitable-events.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { displayName, personName } from '#book/records/shared/record-name.ts';
import { _zvNaSharedCtx } from './context.ts';
import { dismissed } from './dismissed.ts';

/** One thing to do about a record, done with one press. */
export interface Suggestion {
  /** Under which it is dismissed. */
  key: string;
  title: string;
  detail?: string;
  verb: string;
  press: Call;
}
type About = Pick<CardContext, 'type' | 'id' | 'record'>;
type Maker = (about: About) => Promise<Suggestion[]> | Suggestion[];

const linkedIn = ['linkedinProfile', 'linkedIn', 'linkedin', 'linkedinUrl'];

/** The domain at which most of an account's people have their mail. */
async function domainOfPeople(companyId: string): Promise<string> {
  const answer = await ask(companyContacts, { companyId });
  const domains = (answer.ok ? answer.links : [])
    .map(({ record }) => _domainFromEmail(record.email))
    .filter((domain) => domain && !isFreeMail(domain));
  const counted = [...Map.groupBy(domains, (domain) => domain)].toSorted(([, a], [, b]) => b.length - a.length);
  return counted[0]?.[0] ?? '';
}

const forCompany: Maker = async ({ id, record }) => {
  if (!firstText(record, 'companyUrl', 'url', 'website')) {
    const domain = await domainOfPeople(id);
    return domain
      ? [
          {
            key: 'website',
            title: 'Set the website',
            detail: `${domain}, where its people have their mail`,
            verb: 'Set',
            press: call('_zvSetCompanyUrl', id, domain),
          },
        ]
      : [];
  }
  const missing = ['companyIndustry', 'companyDescription', 'companyEmployees', 'companyTechStack'].some((field) => !record[field]);
  if (!missing) return [];
  return [
    {
      key: 'enrich',
      title: 'Fill in what is missing',
      detail: 'From its homepage, careers page and mail records',
      verb: 'Enrich',
      press: call('_zvDeepEnrich', id),
    },
  ];
};

async function likelyAddress(id: string): Promise<Suggestion[]> {
  const answer = await ask(suggestAddresses, { contactId: id });
  const first = answer.ok ? answer.candidates.find(({ deliverable }) => deliverable !== 'bounced') : undefined;
  return first
    ? [
        {
          key: 'email',
          title: 'Add a likely email address',
          detail: `${first.address}, written as the account writes them`,
          verb: 'Choose',
          press: call('_zvGuessEmail', id, element),
        },
      ]
    : [];
}

async function invitation(id: string): Promise<Suggestion[]> {
  const answer = await ask(invitableEvents, { contactId: id });
  const next = answer.ok ? answer.events[0] : undefined;
  return next
    ? [
        {
          key: 'event',
          title: 'Invite to an event',
          detail: [next.name, nearDay(next.date)].filter(Boolean).join(' · '),
          verb: 'Invite',
          press: call('_zvInviteToEvent', [id]),
        },
      ]
    : [];
}

const forPerson: Maker = async ({ type, id, record }) => {
  const whole = displayName(type, record);
  const { first, last } = splitName(whole);
  // A form may have brought an address alone, or "Dr. Huber, Max".
  const name = firstNameOf(whole) && personName({ firstName: withoutTitle(first), lastName: withoutTitle(last) });
  const account = firstText(record, 'company', 'companyName');
  const isContact = type === 'contact';
  // What is still to do about a lead that became a contact stands on the contact's page.
  if (type === 'lead' && record['converted']) return [];
  const known = _zvLiKnown(firstText(record, ...linkedIn));
  const unlinked = isContact && account && !firstText(record, 'companyId', 'partnerId');
  return [
    ...(isContact && !firstText(record, 'email') ? await likelyAddress(id) : []),
    ...(unlinked
      ? [
          {
            key: 'account',
            title: `Link to ${account}`,
            detail: 'Named here, and linked to no account yet',
            verb: 'Link',
            press: call('_zvLinkCompanyFromText', id, account),
          },
        ]
      : []),
    ...(known
      ? [
          {
            key: 'linkedin',
            title: 'Write on LinkedIn',
            detail: 'From your template, ready to paste',
            verb: 'Draft',
            press: call('_zvLiOpen', type, id),
          },
        ]
      : []),
    ...(!known && name
      ? [
          {
            key: 'find-linkedin',
            title: 'Find on LinkedIn',
            detail: `Searches for ${[name, account].filter(Boolean).join(', ')}`,
            verb: 'Search',
            press: call('_zvLiFind', `${name} ${account}`.trim()),
          },
        ]
      : []),
    ...(isContact && firstText(record, 'email') && !hasOptedOut(record) ? await invitation(id) : []),
  ];
};

const makers: { readonly [type: string]: Maker } = { company: forCompany, contact: forPerson, lead: forPerson };
const mostPrompts = 3;

/** What could be done about a record now, without what the user dismissed there. */
export async function suggestionsFor(about: About): Promise<Suggestion[]> {
  const { type, id } = about;
  const [own, { prompts, ready }] = await Promise.all([makers[type]?.(about) ?? [], _zvNaSharedCtx()]);
  const offered = ready ? prompts.filter(({ showOnContact }) => type !== 'contact' || showOnContact !== false) : [];
  const saved = offered.map(({ name }) => ({
    key: `prompt:${name}`,
    title: name,
    detail: 'A saved prompt, run on this record',
    verb: 'Run',
    press: call('_zvRunPromptChip', type, id, name),
  }));
  const hidden = new Set(dismissed(type, id));
  const wanted = (list: readonly Suggestion[]): Suggestion[] => list.filter(({ key }) => !hidden.has(key));
  return [...wanted(own), ...wanted(saved).slice(0, mostPrompts)];
}

/** Searches for a person where their page would be. */
export function _zvLiFind(words: string): void {
  window.open(`https://www.linkedin.com/search/results/people/?${new URLSearchParams({ keywords: words })}`, '_blank', 'noopener');
}
