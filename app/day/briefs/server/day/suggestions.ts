/** What the brief proposes: people nobody has written to, and people who read everything and have no deal. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { counted } from '#core/shared/counted.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _tradeIds } from '#outreach/engagement/server/door.ts';
import { _isTrade } from '#outreach/engagement/shared/trade.ts';
import { _doNotContact, mailRuleFields } from '#outreach/sequences/shared/do-not-contact.ts';
import { teammates } from '#team/sync/server/door.ts';
import type { Idea, SuggestionPerson } from '../../shared/morning-brief.ts';
import { waitingTo } from '../drafts/waiting.ts';
import { engagedContacts, engFor, lastTouch, type Engaged } from './engagement.ts';
import type { Hidden } from './mutes.ts';
import { unknownSenders } from './unknown-senders.ts';

const mostShown = 12;

/** Leads that may be written to and never were, in the order of the table. */
export const untouchedLeads: Service<() => Promise<readonly string[]>> = service('leads that nobody has written to');

const leadFields = [
  'owner',
  'syncedFromInstall',
  'email',
  'converted',
  'company',
  'companyId',
  'jobTitle',
  'title',
  ...mailRuleFields,
] as const;

export function makeUntouchedLeads(app: App): () => Promise<readonly string[]> {
  const { store, use } = app;
  async function make(): Promise<readonly string[]> {
    const [{ byAddress }, trade] = [await use(lastTouch)(), await use(_tradeIds)()];
    const untouched: string[] = [];
    // A colleague's leads are theirs to write to.
    const { isColleagues } = use(teammates);
    await eachInSteps(await use(wall).ofWork('lead', await store.findLiteSoon('lead', leadFields)), (row) => {
      const email = String(row.email ?? '')
        .toLowerCase()
        .trim();
      if (email && !isColleagues(row) && !row.converted && !_doNotContact(row) && !_isTrade(row, trade) && !byAddress.has(email))
        untouched.push(row.id);
    });
    return untouched;
  }
  const version = (): string =>
    [
      use(wall).version(),
      ...use(teammates).ownInstalls(),
      ...(['lead', 'email', 'email_send'] as const).map((table) => store.tableVersion(table)),
    ].join('.');
  return keptBy(app, 'untouched leads', version, make);
}

interface DealTies {
  contacts: ReadonlySet<string>;
  companies: ReadonlySet<string>;
}
export const dealTies: Service<() => Promise<DealTies>> = service('the people and companies of deals');

/** Who and what stands on any deal. */
export function makeDealTies(app: App): () => Promise<DealTies> {
  const { store } = app;
  async function make(): Promise<DealTies> {
    const [contacts, companies] = [new Set<string>(), new Set<string>()];
    await eachInSteps(
      await store.findLiteSoon('opportunity', ['contactId', 'companyId', 'company']),
      ({ contactId, companyId, company }) => {
        contacts.add(String(contactId ?? ''));
        companies.add(String(companyId ?? '')).add(comparable(company));
      },
    );
    return { contacts, companies };
  }
  return keptBy(app, 'ties of deals', () => store.tableVersion('opportunity'), make);
}

function hasDeal({ store }: App, ties: DealTies, { id, companyId = '', company }: Contact): boolean {
  return (
    ties.contacts.has(id) ||
    (companyId !== '' && ties.companies.has(companyId)) ||
    (comparable(company) !== '' && ties.companies.has(comparable(company))) ||
    store.getLinked(id).some((linked) => store.get('opportunity', linked) !== null)
  );
}

const said = ({ opens, clicks }: Engaged): string =>
  [clicks && counted(clicks, 'click'), opens && counted(opens, 'open')].filter(Boolean).join(', ');

async function neverTouched(app: App, hidden: Hidden): Promise<Idea | undefined> {
  const all = await app.use(untouchedLeads)();
  const people: SuggestionPerson[] = [];
  let [count, first] = [all.length, all.slice(0, mostShown)];
  if (hidden.touches('bizIdeas', 'lead')) {
    [count, first] = [0, []];
    await eachInSteps(all, (id) => {
      if (hidden.isSnoozed('bizIdeas', id) || hidden.isMutedUntouched('lead', id)) return;
      if (++count <= mostShown) first.push(id);
    });
  }
  for (const lead of app.store.findLeanIds('lead', first)) {
    const hasDraft = (await waitingTo(app, lead)) !== undefined;
    const why = hasDraft ? 'draft waiting for review' : 'no first touch yet';
    const [name, company] = [displayName('lead', lead) || firstText(lead, 'email'), firstText(lead, 'company')];
    people.push({ type: 'lead', id: lead.id, name, company, why, hasDraft });
  }
  const detail = 'They have an address, and no mail has gone to it.';
  return count ? { title: `${counted(count, 'lead')} never written to`, detail, count, people } : undefined;
}

/** Contacts who read their mails, may be written to, and stand on no deal; the keenest first. */
export const dealless: Service<() => Promise<readonly (readonly [id: string, read: Engaged])[]>> =
  service('engaged contacts without a deal');

export function makeDealless(app: App): () => Promise<readonly (readonly [id: string, read: Engaged])[]> {
  const { store, use } = app;
  async function make(): Promise<readonly (readonly [id: string, read: Engaged])[]> {
    const [engaged, ties, trade] = [await use(engagedContacts)(), await use(dealTies)(), await use(_tradeIds)()];
    const isErrand = await use(wall).errands();
    const found: [string, Engaged][] = [];
    await eachInSteps(engaged, ([id, read]) => {
      const contact = store.get('contact', id);
      if (contact && !isErrand({ contactId: id }) && !_doNotContact(contact) && !_isTrade(contact, trade) && !hasDeal(app, ties, contact))
        found.push([id, read]);
    });
    return found.toSorted(([, a], [, b]) => b.w - a.w);
  }
  const version = (): string =>
    [use(wall).version(), ...(['email_track', 'contact', 'opportunity'] as const).map((table) => store.tableVersion(table))].join('.');
  return keptBy(app, 'engaged contacts without a deal', version, make);
}

async function engagedWithoutDeal(app: App, hidden: Hidden): Promise<Idea | undefined> {
  const people: SuggestionPerson[] = [];
  const canHide = hidden.touches('bizIdeas', 'contact');
  let count = 0;
  for (const [id, read] of await app.use(dealless)()) {
    const due = pause();
    if (due) await due;
    const lastOut = async (): Promise<string> => (await engFor(app, app.store.get('contact', id) ?? { id })).lastOut;
    if (canHide && (hidden.isSnoozed('bizIdeas', id) || (await hidden._isDismissed('contact', id, lastOut)))) continue;
    const contact = ++count <= mostShown ? app.store.get('contact', id) : null;
    if (!contact) continue;
    const [name, company] = [displayName('contact', contact) || 'contact', firstText(contact, 'company')];
    const hasDraft = (await waitingTo(app, contact)) !== undefined;
    people.push({ type: 'contact', id, name, company, why: said(read), hasDraft, w: read.w });
  }
  const detail = 'They open and click what you send, and stand on no deal.';
  return count ? { title: `${counted(count, 'engaged contact')} without a deal`, detail, count, people } : undefined;
}

async function newBrands(app: App): Promise<Idea | undefined> {
  const count = (await app.use(unknownSenders)()).length;
  const detail = 'Their mail came from domains that no account has. The inbox lists it as unmatched.';
  return count
    ? { title: `${counted(count, 'company', 'companies')} wrote that you have no account for`, detail, count, people: [] }
    : undefined;
}

export async function ideasFor(app: App, hidden: Hidden): Promise<Idea[]> {
  const ideas = [await engagedWithoutDeal(app, hidden), await neverTouched(app, hidden), await newBrands(app)];
  return ideas.filter((idea) => idea !== undefined);
}
