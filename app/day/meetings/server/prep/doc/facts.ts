import type { App } from '#core/server/app.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import { people as peopleOfRecords } from '#book/contacts/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { deals as dealsOf } from '#book/deals/server/door.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { _recall } from '#book/memory/server/door.ts';
import type { RecallHit } from '#book/memory/shared/prompts.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { companyRelationship } from '#outreach/engagement/shared/relationship-routes.ts';
import type { PersonOnFile, PrepFacts } from '../../../shared/prep-doc.ts';
import type { External, MeetingCandidate, MeetingPrep, RecordRef } from '../../../shared/prep.ts';
import { aheadOf, partnersFor } from '../candidates.ts';

const most = { people: 12, deals: 6, passages: 4 };

const passages = (hits: readonly RecallHit[] = []): PrepFacts['history']['similar'] =>
  hits.slice(0, most.passages).map(({ title, text, date, kind }) => ({ title, text: text.slice(0, 1200), date, kind }));

interface Guest {
  email: string;
  name: string;
  title?: string;
}

/** Each person once: by their record, else their address, else their name. */
function peopleList(atMeeting: ReadonlySet<string>): { people: PersonOnFile[]; add(contact: Contact | null, guest?: Guest): void } {
  const people: PersonOnFile[] = [];
  const known = new Set<string>();
  return {
    people,
    add(contact, guest) {
      const email = (firstText(contact ?? {}, 'email') || guest?.email || '').toLowerCase();
      const name = (contact && displayName('contact', contact)) || guest?.name || email;
      const keys = [contact?.id, email || name.toLowerCase()].filter((key) => key !== undefined && key !== '');
      if (!keys.length || keys.some((key) => known.has(key as string))) return;
      for (const key of keys) known.add(key as string);
      const title = firstText(contact ?? {}, 'jobTitle', 'title') || guest?.title || '';
      people.push({ contactId: contact?.id ?? '', name, title, email, inMeeting: atMeeting.has(email) });
    },
  };
}

function companyFacts(company: object & { id: string }): NonNullable<PrepFacts['company']> {
  return {
    id: company.id,
    name: displayName('company', company),
    industry: firstText(company, 'companyIndustry'),
    hq:
      ['companyCity', 'companyState']
        .map((field) => firstText(company, field))
        .filter(Boolean)
        .join(', ') || firstText(company, 'location', 'companyAddress'),
    size: firstText(company, 'companyEmployees'),
  };
}

const dealFacts = (deal: Opportunity): PrepFacts['deals'][number] => ({
  name: displayName('opportunity', deal),
  stage: deal.stage ?? '',
  amount: amountOf(deal),
  closeDate: deal.closeDate ?? '',
});

export async function dealsOn({ api }: App, { id, type }: Pick<RecordRef, 'id' | 'type'>): Promise<Opportunity[]> {
  const answer = await api(recordDeals, { id, type: tableName(type) });
  return answer.ok ? answer.links.map(({ record }) => record as Opportunity) : [];
}

/** The open deals and the people around a record: its company's where it has one. Those on a deal come first. */
async function aroundRecord(app: App, rec: RecordRef, companyId: string): Promise<{ deals: Opportunity[]; colleagues: Contact[] }> {
  const { store, use } = app;
  const record = companyId || !isTableName(rec.type) ? null : store.get(rec.type, rec.id);
  const [near, people] = companyId
    ? await Promise.all([store.find('opportunity', { companyId }), store.find('contact', { companyId })])
    : record
      ? await Promise.all([dealsOn(app, rec), use(peopleOfRecords).around(rec.type, record)])
      : [[], []];
  const deals = near.filter(isOpen);
  const onDeals = new Set(deals.flatMap((deal) => use(dealsOf).peopleOn(deal)).map(({ id }) => id));
  return { deals, colleagues: people.toSorted((a, b) => Number(onDeals.has(b.id)) - Number(onDeals.has(a.id))) };
}

/** Whoever will be there comes first, then the others whom the record knows. */
function peopleFor({ store }: App, { rec }: MeetingPrep, guests: readonly External[], colleagues: readonly Contact[]): PersonOnFile[] {
  const { people, add } = peopleList(new Set(guests.map(({ email }) => email)));
  for (const guest of guests) add(guest.contactId ? store.get('contact', guest.contactId) : null, guest);
  if (rec.type === 'contact') add(store.get('contact', rec.id));
  const lead = rec.type === 'lead' && store.get('lead', rec.id);
  if (lead) add(null, { email: firstText(lead, 'email'), name: displayName('lead', lead), title: firstText(lead, 'jobTitle') });
  for (const one of colleagues) add(one);
  return people.slice(0, most.people);
}

/** All that is on file for the meeting of a prep. */
export async function gather(app: App, prep: MeetingPrep, given?: MeetingCandidate): Promise<PrepFacts> {
  const candidate = given ?? (await app.use(aheadOf).candidates(30)).find(({ id }) => id === prep.meetingId);
  const { rec } = prep;
  const companyId = rec.type === 'company' ? rec.id : (rec.companyId ?? '');
  const company = companyId ? app.store.get('company', companyId) : null;
  const partners = await partnersFor(app, companyId);
  const partnerOf = (address: string): string =>
    partners.find((partner) => partner.people.some(({ email }) => email === address))?.name ?? '';

  const { subject = '', startsAt = '', endsAt = '', location = '', url = '', external = [] } = candidate ?? {};
  const guests = external.filter(({ declined }) => !declined);
  const { deals, colleagues } = await aroundRecord(app, rec, company?.id ?? '');

  const meeting = prep.subject || subject;
  const name = company ? displayName('company', company) : '';
  const question = `What matters for the meeting “${meeting}” with ${name || rec.name}?`;
  const recalled = await app.use(_recall)({ question, ...(companyId && { companyId, company: name }), similar: true });
  const standing = companyId && (await app.api(companyRelationship, { companyId }).catch(() => null));
  return {
    meetingId: prep.meetingId,
    meeting: {
      subject: meeting,
      startsAt: startsAt || prep.startsAt,
      endsAt,
      location,
      url,
      theirs: guests.map(({ name: called, email }) => ({ name: called, email, partner: partnerOf(email) })),
    },
    owner: rec.id ? { type: rec.type, id: rec.id, name: rec.name } : null,
    company: company && companyFacts(company),
    deals: deals.slice(0, most.deals).map(dealFacts),
    people: peopleFor(app, prep, guests, colleagues),
    partners: partners.map(({ name: called, people }) => ({ name: called, people })),
    history: { thisAccount: passages(recalled.thisAccount), similar: passages(recalled.similar) },
    relationship: standing && standing.ok ? standing.reason : '',
  };
}
