/** Finds the open deals that are past their close date or have gone quiet, and proposes a task with a check-in. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Lite, Write } from '#core/server/store.ts';
import { counted } from '#core/shared/counted.ts';
import { addressFields, addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { deals as dealBook } from '#book/deals/server/door.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { teammates } from '#team/sync/server/door.ts';
import { DAY, dayFrom, workdays } from '../../shared/days.ts';
import { workDomain } from '../../shared/mail-book.ts';
import type { Wish } from '../../shared/proposal.ts';
import { tasksThenSend } from '../actions.ts';
import type { Job, JobContext } from '../door.ts';
import { calendarRows } from './calendar-rows.ts';
import { unanswered } from './reply-drafts.ts';
import { isByAPerson, isExtract } from './written.ts';

const [name, kind] = ['deal_slip', 'qvl.deal_slip'];
export const QUIET_DAYS = 14;
/** For a deal that closes further out than this, a quiet fortnight is no slip. */
export const FAR_DAYS = 180;
const MAX_PER_RUN = 5;

const dealFields = [
  'name',
  'stage',
  'amount',
  'closeDate',
  'companyId',
  'partnerId',
  'company',
  'partnerName',
  'contactId',
  'contactEmail',
  'nextStep',
  'createdAt',
  'owner',
  'syncedFromInstall',
] as const;
type Deal = Lite<(typeof dealFields)[number]>;

interface Slip {
  deal: Deal;
  amount: number;
  /** The close date, where it has passed. */
  missed: string;
  /** When anybody was last in touch. */
  touched: number;
  isQuiet: boolean;
  /** The deal's contact, unless they are with another company now, then the account's people, whoever was mailed last first. */
  addresses: string[];
  /** Says where the deal's contact is, if with another company. */
  leftFor: string;
  hasStaleTask: boolean;
}

/** By the id of a deal, an account or a person, when something other than mail last happened with it, or is about to. */
async function touches(ctx: JobContext): Promise<{ last: Map<string, number>; withStaleTask: Set<string> }> {
  const { rows, now } = ctx;
  const [last, withStaleTask] = [new Map<string, number>(), new Set<string>()];
  const owners = ['companyId', 'contactId', 'entityId', 'opportunityId', 'oppId'];
  function touch(row: object, ...times: string[]): void {
    // Nobody is asked where things stand just before a meeting.
    const soon = now + QUIET_DAYS * DAY;
    const at = Math.max(...times.map((time) => Date.parse(firstText(row, time))).filter((one) => one <= soon));
    // The people whom it tags come as the text of a list.
    const tagged = firstText(row, 'contactIds').match(/[^\s"[\],]+/g) ?? [];
    for (const id of [...owners.map((owner) => firstText(row, owner)), ...tagged]) if (id && at > (last.get(id) ?? 0)) last.set(id, at);
  }
  await eachInSteps(
    await rows('activity', [...owners, 'contactIds', 'status', '_staleOpp', 'createdAt', 'completedAt', 'meetingStart']),
    (activity) => {
      const status = text(activity['status']);
      if (activity['_staleOpp']) {
        if (status !== 'done' && status !== 'cancelled') withStaleTask.add(text(activity['_staleOpp']));
      } else if (status !== 'cancelled') touch(activity, 'createdAt', 'completedAt', 'meetingStart');
    },
  );
  await eachInSteps(await rows('note', [...owners, 'system', 'promptName', 'kind', 'createdAt']), (row) => {
    const note = row as Pick<Note, 'system' | 'promptName' | 'kind'>;
    // Neither a document that was read in nor a guest list that was ticked is a word with the customer.
    if (isByAPerson(note) && !isExtract(note)) touch(row, 'createdAt');
  });
  await eachInSteps(await rows('transcript', [...owners, 'createdAt']), (call) => touch(call, 'createdAt'));
  await eachInSteps(await calendarRows(ctx), (meeting) => touch(meeting, 'startsAt'));
  return { last, withStaleTask };
}

/** The company or the partner that a deal is with, or where a person works. */
const accountIn = ({ companyId, partnerId }: { companyId?: unknown; partnerId?: unknown }): string => text(companyId) || text(partnerId);

type Staff = Lite<(typeof addressFields)[number]>;
const sites = ['companyUrl', 'url', 'website', 'domain'];

/** Whom a deal is with. */
interface Parties {
  accountId: string;
  contactId: string;
  /** The address of the deal's contact. */
  main: string;
  /** Where the deal's contact is, if with another company. */
  leftFor: string;
  people: readonly Staff[];
  /** The company's own site, and where its people have their mail. */
  domains: string[];
}

function partiesOf({ store, use }: App, deal: Deal, people: readonly Staff[]): Parties {
  const [accountId, contactId] = [accountIn(deal), text(deal.contactId)];
  const [contact] = store.findLiteIds('contact', ['email', 'companyId', 'company', 'name'], [contactId]);
  const main = text(contact?.email) || text(deal.contactEmail);
  const isGone = use(dealBook).isElsewhere({ companyId: text(deal.companyId) }, { companyId: text(contact?.companyId) });
  const leftFor = isGone ? `${displayName('contact', contact ?? {})} is at ${text(contact?.company) || 'another company'} now` : '';
  const [account = {}] = (['company', 'partner'] as const).flatMap((type) => store.findLiteIds(type, sites, [accountId]));
  const site = ownDomain(firstText(account, ...sites));
  const domains = [isFreeMail(site) ? '' : site, ...[isGone ? '' : main, ...people.map(({ email }) => text(email))].map(workDomain)];
  return { accountId, contactId, main, leftFor, people, domains };
}

/** The people of these accounts, by the account. */
async function staffOf(ctx: JobContext, accounts: readonly string[]): Promise<ReadonlyMap<string, readonly Staff[]>> {
  const staff = new Map<string, Staff[]>(accounts.map((id) => [id, []]));
  await eachInSteps(await ctx.rows('contact', ['companyId', 'partnerId', ...addressFields]), (contact) => {
    if (accountIn(contact)) staff.get(accountIn(contact))?.push(contact);
  });
  return staff;
}

async function slipping(ctx: JobContext, deals: readonly Deal[]): Promise<Slip[]> {
  const { app, now } = ctx;
  const [mail, { last, withStaleTask }, own] = [await ctx.mail(), await touches(ctx), _ownMailIdentity(app.loadConfig())];
  const staff = await staffOf(ctx, deals.map(accountIn));
  const found: Slip[] = [];
  await eachInSteps(deals, (deal) => {
    const { accountId, contactId, main, leftFor, people, domains } = partiesOf(app, deal, staff.get(accountIn(deal)) ?? []);
    const others = people.flatMap(addressesHeld).filter((address) => mail.lastWith(address));
    const known = [main, ...others.toSorted((a, b) => mail.lastWith(b) - mail.lastWith(a))].filter(
      (address) => address && !own.emails.includes(address.toLowerCase()),
    );
    const touched = Math.max(
      Date.parse(text(deal.createdAt)) || 0,
      ...[deal.id, accountId, contactId, ...people.map(({ id }) => id)].map((id) => last.get(id) ?? 0),
      ...known.map((address) => mail.lastWith(address)),
      ...domains.filter((domain) => !own.domains.includes(domain)).map((domain) => mail.lastAtDomain(domain)),
    );
    const isQuiet = now - touched >= QUIET_DAYS * DAY;
    const closes = _cfDayOf(text(deal.closeDate));
    const missed = closes < dayFrom(now) ? closes : '';
    if (!missed && !(isQuiet && closes <= dayFrom(now, FAR_DAYS))) return;
    const addresses = leftFor ? known.filter((address) => address !== main) : known;
    const amount = readAmount(deal.amount) ?? 0;
    found.push({ deal, amount, missed, touched, isQuiet, addresses, leftFor, hasStaleTask: withStaleTask.has(deal.id) });
  });
  return found.toSorted((a, b) => b.amount - a.amount);
}

async function wishFor(
  ctx: JobContext,
  { deal, amount, missed, touched, isQuiet, addresses, leftFor, hasStaleTask }: Slip,
  unansweredFrom: readonly string[],
): Promise<Wish | undefined> {
  const about = { entityType: 'opportunity', entityId: deal.id };
  const [label, nextStep] = [text(deal.name) || 'the deal', text(deal.nextStep)];
  const subject = missed ? `Update the close date and next step: ${label}` : `Re-engage: ${label}`;
  const tasks = hasStaleTask ? [] : [{ subject, date: workdays(missed ? 0 : 2, ctx.now) }];
  const [person] = ctx.people(addresses);
  // Whoever asked something is answered, and not asked where things stand.
  const isWaiting = person !== undefined && unansweredFrom.includes(person.email);
  const recipients = person && !isWaiting ? [person] : [];
  if (!tasks.length && !recipients.length) return undefined;
  const intent = `a short, friendly check-in on "${label}" that asks where things stand${nextStep && `, naming the agreed next step: ${nextStep}`}. Never mention a close date.`;
  const filed = recipients.length ? await ctx.draft({ ...about, recipients, intent }) : undefined;
  const why = [
    missed && `Its close date, ${nearDay(missed)}, has passed`,
    isQuiet && `No mail, meeting or note since ${nearDay(new Date(touched))}`,
    amount > 0 && `${fullMoney(amount)} in ${text(deal.stage) || 'the pipeline'}`,
    nextStep && `The agreed next step: ${nextStep}`,
    leftFor,
  ];
  return {
    kind,
    stamp: `${name}:${deal.id}:${dayFrom(ctx.now)}`,
    ...about,
    who: text(deal.company) || text(deal.partnerName) || label,
    title: filed ? `Check in with ${recipients[0]?.name || filed.preview.to} on ${label}` : subject,
    why: why.filter((line) => typeof line === 'string' && line !== '') as string[],
    payload: { missed },
    preview: filed?.preview ?? {
      kind: 'text',
      text: isWaiting ? `${person.name || person.email} waits for an answer from you.` : 'There is nobody to write to on this deal.',
    },
    action: { ...filed?.action, type: name, tasks, ...about, job: name },
  };
}

/** A deal that somebody may still have to be reminded of. */
function isUnderWay(deal: { stage?: unknown }): boolean {
  const stage = text(deal.stage);
  return /^won back$/i.test(stage) || (isOpen({ stage }) && !/closed|cancel/i.test(stage));
}

/** What was to be done about a slipping deal needs nobody once that is over. */
export async function endSlipTasks({ table, record, previous }: Write, { store, now }: App): Promise<void> {
  if (table !== 'opportunity' || !previous) return;
  if (!isUnderWay({ stage: previous['stage'] }) || isUnderWay({ stage: record['stage'] })) return;
  const open = await store.find('activity', { entityId: record.id, source: `qvl:${name}`, status: 'open' });
  for (const { id } of open) await store.patch('activity', id, { status: 'done', completedAt: new Date(now()).toISOString() });
}

export const dealSlip: Job = {
  name,
  kind,
  forAccounts: true,
  async *propose(ctx) {
    // The mails of colleagues are on their installs, so the silence around their deals can't be told here.
    const { looksAfter } = ctx.app.use(teammates);
    const open = (await ctx.rows('opportunity', dealFields)).filter((deal) => looksAfter(deal) && isUnderWay(deal));
    ctx.looked(open.length, counted(open.length, 'open deal'));
    const unansweredFrom = open.length ? (await unanswered(ctx)).map(({ from }) => from) : [];
    let tried = 0;
    for (const slip of open.length ? await slipping(ctx, open) : []) {
      const earlier = await ctx.app.store.find('automation_pending', { entityId: slip.deal.id, kind });
      if (earlier.some(({ at = '' }) => ctx.now - Date.parse(at) < QUIET_DAYS * DAY)) continue;
      if (slip.hasStaleTask && !slip.addresses.length) continue;
      if (++tried > MAX_PER_RUN) return;
      const wish = await ctx.attempt(`${name} ${slip.deal.id}`, () => wishFor(ctx, slip, unansweredFrom));
      if (wish) yield wish;
    }
  },
  async isOver({ entityId, at, payload }, { app, mails }) {
    const deal = app.store.get('opportunity', entityId);
    if (!deal || !isUnderWay(deal)) return true;
    const missed = text(payload?.['missed']);
    // A date that has passed stays so whatever the customer writes; but whom the user wrote to needs no check-in.
    if (missed) return _cfDayOf(deal.closeDate ?? '') !== missed || (await mails()).some(({ dir }) => dir === 'out');
    const worked = (await app.use(dealBook).lastWorkOn([deal])).get(deal.id) ?? 0;
    return worked > Date.parse(at) || (await mails()).length > 0;
  },
  actionType: name,
  execute: tasksThenSend,
};
