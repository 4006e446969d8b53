/** What belongs to one account, for a run that is pointed at it and for the agents' line on its page. */
import type { App } from '#core/server/app.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { deals as dealBook } from '#book/deals/server/door.ts';
import { accountOf } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { replyTriage, type RepliesWaiting } from '#day/briefs/shared/reply-triage.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { DAY } from '../shared/days.ts';
import { addressesIn } from '../shared/mail-book.ts';
import { isProposal } from '../shared/proposal.ts';
import type { AccountSummary, AgentRun, Done } from '../shared/runs.ts';
import type { JobContext, Self } from './door.ts';
import { worthOf } from './worth.ts';

export interface AccountScope {
  type: string;
  id: string;
  /** Empty for a person or a deal without a company. */
  cid: string;
  label: string;
  contactIds: ReadonlySet<string>;
  oppIds: ReadonlySet<string>;
  openDeals: number;
  people: number;
  /** Without the user's own, and without the domains of free providers. */
  emails: ReadonlySet<string>;
  domains: ReadonlySet<string>;
  ids: ReadonlySet<string>;
}

const setOf = (texts: readonly string[]): Set<string> => new Set(texts.filter(Boolean));

export async function accountScope({ store, use, loadConfig }: App, type: string, id: string): Promise<AccountScope> {
  const contact = type === 'contact' ? store.get('contact', id) : null;
  const deal = type === 'opportunity' ? store.get('opportunity', id) : null;
  const cid = type === 'company' ? id : accountOf(contact ?? deal ?? {});
  // Whoever filed a meeting with a partner names it as a company.
  const company = accountWith(store, cid)?.record ?? {};
  const theirs = { companyId: [cid], partnerId: [cid] };
  // Without a company, a deal is with those who take part in it.
  const alone = contact ? [contact] : deal ? use(dealBook).peopleOn(deal) : [];
  const people = cid ? await store.findAny('contact', theirs) : alone;
  const deals = cid ? await store.findAny('opportunity', theirs) : deal ? [deal] : [];

  const own = _ownMailIdentity(loadConfig());
  const written = [...people.flatMap(addressesHeld), ...deals.map(({ contactEmail }) => contactEmail)];
  const emails = addressesIn(written.join(' ')).filter((address) => !own.emails.includes(address));
  const domains = [ownDomain(firstText(company, 'companyUrl', 'url', 'website', 'domain')), ...emails.map(_domainFromEmail)];
  const [contactIds, oppIds] = [people.map((one) => one.id), deals.map((one) => one.id)];
  return {
    type,
    id,
    cid,
    label: firstText(company, 'companyName', 'name'),
    contactIds: setOf(contactIds),
    oppIds: setOf(oppIds),
    openDeals: deals.filter((one) => isOpen({ stage: firstText(one, 'stage', 'status') })).length,
    people: people.length,
    emails: setOf(emails),
    domains: setOf(domains.filter((domain) => !isFreeMail(domain) && !own.domains.includes(domain))),
    ids: setOf([cid, ...contactIds, ...oppIds]),
  };
}

const isTheirs = (address: string, { emails, domains }: AccountScope): boolean =>
  emails.has(address) || domains.has(_domainFromEmail(address));

/** Headers and links decide, not what somebody wrote about whom. */
const prose = /^(?:body|bodyText|bodyHtml|html|plainAll|dsnText|snippet|text|content|transcript|raw|attachments)$/i;

/** Of a row that was read in part, a list or an object is its JSON. */
function whole(value: unknown): unknown {
  try {
    return typeof value === 'string' && /^[[{]/.test(value) ? JSON.parse(value) : value;
  } catch {
    return value;
  }
}

export function touches(record: object, scope: AccountScope): boolean {
  const names = (value: unknown): boolean =>
    typeof value === 'string' &&
    (scope.ids.has(value) || (value.includes('@') && addressesIn(value.slice(0, 4000)).some((one) => isTheirs(one, scope))));
  const holds = (value: unknown): boolean => names(value) || (value instanceof Object && Object.values(value).some(names));
  return Object.keys(record).some((field) => {
    const value: unknown = prose.test(field) ? '' : whole(Reflect.get(record, field));
    return Array.isArray(value) ? value.slice(0, 60).some(holds) : holds(value);
  });
}

const TOUCH_TABLES: ReadonlySet<string> = new Set(['email', 'email_send', 'email_track', 'activity', 'note', 'meeting', 'transcript']);

/** Whether a run for the account reads this row. */
export function keep(table: string, row: { id: string }, scope: AccountScope): boolean {
  if (table === 'company') return row.id === scope.cid;
  if (table === 'contact') return scope.contactIds.has(row.id);
  if (table === 'opportunity') return scope.oppIds.has(row.id);
  return !TOUCH_TABLES.has(table) || touches(row, scope);
}

/** Narrows the replies that wait to the account's. */
export function scopedQueue(queue: JobContext['queue'], scope: AccountScope): JobContext['queue'] {
  const self: Self = async (route, sent) => {
    const answer = await queue.self(route, sent);
    if (route.path !== replyTriage.path) return answer;
    const items = (answer as RepliesWaiting).items.filter(({ entId, from }) => scope.ids.has(entId) || isTheirs(from, scope));
    return { ...answer, items };
  };
  return { ...queue, self };
}

export const wholeBook = 'book';

/** The runs over the book or one account, the newest first. */
export async function runsOver({ store }: App, over: string): Promise<AgentRun[]> {
  return (await store.find('qvl_run', { over })).toSorted((a, b) => b.startedAt.localeCompare(a.startedAt));
}

const mostDone = 8;
const newestFirst = <Row extends { at: string }>(rows: Row[]): Row[] => rows.toSorted((a, b) => b.at.localeCompare(a.at));

export async function summary(app: App, { label, cid, ids }: AccountScope): Promise<Omit<AccountSummary, 'dry' | 'running'>> {
  const entityId = [...ids];
  const about = (await app.store.findAny('automation_pending', { entityId })).filter(isProposal);
  const done = about.flatMap(({ id, kind, title, who, status = '', how = '', at, resolvedAt }): Done | [] =>
    status === 'pending' || status === 'noted' ? [] : { id, kind, title, who, status, how, at: resolvedAt ?? at },
  );
  const since = app.now() - 30 * DAY;
  const [here] = cid ? await runsOver(app, cid) : [];
  const [book] = ids.size ? await runsOver(app, wholeBook) : [];
  return {
    ok: true,
    label,
    cid,
    pending: newestFirst(about.filter(({ status }) => status === 'pending')),
    done: newestFirst(done).slice(0, mostDone),
    worth: worthOf((await app.store.findAny('work_done', { entityId })).filter(({ at }) => Date.parse(at) >= since)),
    lastHere: here ? { at: here.endedAt, proposals: here.proposals } : null,
    lastBook: book ? { at: book.endedAt, trigger: book.trigger } : null,
  };
}
