import type { App } from '#core/server/app.ts';
import type { Store } from '#core/server/store.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import { ai } from '#ai/models/server/door.ts';
import { people } from '#book/contacts/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { isAmongUs } from '#book/notes/shared/activity.ts';
import { daysUntil } from '#day/calendar/shared/due.ts';
import { accountMail } from '#mail/mailbox/server/door.ts';
import { directionOf, otherAddress, timeOf as mailTime, wasSent, type AnyMail } from '#mail/mailbox/shared/message.ts';
import { _ownMailIdentity, isOfOwnFirm } from '#mail/mailbox/shared/own-mail.ts';
import { addressesOf } from '#outreach/tracking/shared/engagement.ts';
import { teammates } from '#team/sync/server/door.ts';
import { clean, type CloseReview, reviewIdOf, saidOf } from '../../shared/close-reason.ts';
import { accountOf, type Opportunity } from '../../shared/opportunity.ts';
import { dealReport } from '../../shared/report.ts';
import { _closedDayOf, historyOf, isClosed, isWon } from '../../shared/stages.ts';
import { timeOf } from '../../shared/stall.ts';
import { gone } from '../deal-route.ts';
import { type LightDeal, lightDeals } from '../light-deals.ts';
import { happenedAt } from '../stall-signals.ts';
import { scanMail } from './mail-scan.ts';
import { make, openedOf, type ReviewRun } from './close-auto.ts';

/** A meeting or a call. */
interface Touch {
  at: number;
  contactIds: (string | undefined)[];
  isMeeting: boolean;
}

async function touchesOf({ store, now }: App, deal: Opportunity): Promise<Touch[]> {
  const [id, account] = [[deal.id], accountOf(deal)];
  const about = { entityId: id, opportunityId: id, oppId: id, companyId: account ? [account] : [] };
  const withThem = (await store.findAny('activity', about)).filter((activity) => !isAmongUs(activity));
  const touches = withThem.map((activity) => ({
    at: happenedAt(activity, now()),
    contactIds: [activity.contactId, ...(activity.contactIds ?? [])],
    isMeeting: Boolean(activity.meetingStart) || /meet|demo|visit/i.test(activity.activityType ?? ''),
  }));
  return touches.filter(({ at }) => at > 0);
}

type Mails = [['email', AnyMail[]], ['email_send', AnyMail[]]];

/** Without the mails that colleagues wrote, with a copy to the user. */
async function mailsOf({ use, loadConfig }: App, deal: Opportunity, contacts: readonly Contact[]): Promise<Mails> {
  const { email, email_send } = await use(accountMail)(accountOf(deal), contacts);
  const own = _ownMailIdentity(loadConfig());
  return [
    ['email', email.filter((mail) => wasSent(mail) || !isOfOwnFirm(own, mail.addr || otherAddress(mail)))],
    ['email_send', email_send],
  ];
}

function narrativeOf(deal: Opportunity, review: Omit<CloseReview, 'narrative'>): string {
  const { outcome, openedAt, cycleDays, meetings, replies = 0, mailsSent = 0, contactsEngaged, contactsOnAccount } = review;
  const words = saidOf(deal);
  const sentences = [
    `${outcome === 'won' ? 'Won' : 'Lost'}${openedAt && ` after ${counted(cycleDays, 'day')}`}${words ? `: ${words.replace(/[.!?]*\s*$/, '')}` : ''}.`,
    meetings > 0 && `${counted(meetings, 'meeting')} took place.`,
    replies + mailsSent > 0 && `${counted(mailsSent, 'mail')} went out, ${counted(replies, 'reply', 'replies')} came back.`,
    contactsOnAccount > 0 && `${contactsEngaged} of the account’s ${counted(contactsOnAccount, 'person', 'people')} took part.`,
  ];
  return sentences.filter(Boolean).join(' ');
}

/** When somebody first met or wrote. */
function firstOf(touches: readonly Touch[], mails: Mails): number | undefined {
  const wrote = mails.flatMap(([table, rows]) =>
    rows.flatMap((mail) => (directionOf(mail, table) === 'in' ? timeOf(mailTime(mail)) || [] : [])),
  );
  const times = [...touches.map(({ at }) => at), ...wrote];
  return times.length ? times.reduce((first, at) => Math.min(first, at)) : undefined;
}

/** Builds a closed deal's review anew from what is on file. */
export async function rebuild(app: App, oppId: string): Promise<void> {
  const deal = app.store.get('opportunity', oppId);
  if (!deal || !isClosed(deal)) return;
  const members = await app.use(people).of({ companyId: accountOf(deal) });
  const onAccount = members.map(({ id }) => id);
  const [touches, mails] = await Promise.all([
    touchesOf(app, deal),
    mailsOf(
      app,
      deal,
      members.map(({ record }) => record),
    ),
  ]);
  const closedDay = _closedDayOf(deal);
  const closedAt = closedDay && new Date(`${closedDay}T23:59:59`).toISOString();
  const openedAt = openedOf(deal, closedAt, historyOf(deal), firstOf(touches, mails));
  const [from, to] = [timeOf(openedAt), timeOf(closedAt) || Infinity];
  const during = touches.filter(({ at }) => at >= from && at <= to);
  const scan = scanMail(mails, [from, to], new Set(members.flatMap(({ record }) => addressesOf(record))));
  const met = new Set(during.flatMap(({ contactIds }) => contactIds));
  const engaged = members.filter((member) => met.has(member.id) || addressesOf(member.record).some((one) => scan.engaged.has(one)));
  const review = {
    id: reviewIdOf(oppId),
    oppId,
    outcome: isWon(deal) ? ('won' as const) : ('lost' as const),
    openedAt,
    closedAt,
    cycleDays: openedAt && closedAt ? Math.max(0, -daysUntil(openedAt, new Date(closedAt))) : 0,
    meetings: during.filter(({ isMeeting }) => isMeeting).length,
    mailsSent: scan.sent,
    replies: scan.replies,
    othersWrote: scan.others.size,
    contactsEngaged: engaged.length,
    contactsOnAccount: onAccount.length,
    competition: deal.dealSummary?.['competition'] || deal.competition || deal.competitor || '',
    product: deal.product ?? '',
  };
  if (app.store.get('opportunity', oppId)) await app.store.put('close_review', { ...review, narrative: narrativeOf(deal, review) });
}

/** Each is read whole only when its turn comes. */
function* closedAmong(store: Store, deals: readonly LightDeal[]): Iterable<Opportunity> {
  for (const row of deals) yield (isClosed(row) && store.get('opportunity', row.id)) || row;
}

export function makeReviewRun(app: App): ReviewRun {
  const { store } = app;
  return make({
    opps: async () => closedAmong(store, await lightDeals(store)),
    reviewOf: (id) => store.get('close_review', reviewIdOf(id)),
    closedDayOf: _closedDayOf,
    looksAfter: (deal) => app.use(teammates).looksAfter(deal),
    rebuild: (id) => rebuild(app, id),
    reportsOn: () => ({ on: app.use(ai)._aiReady(), why: app.config.isLocked() ? 'zovira is locked' : 'no AI is set up' }),
    markTried: (id) => store.patch('opportunity', id, { dealReportAutoAt: new Date(app.now()).toISOString() }, { actor: 'system' }),
    writeReport: (oppId) => app.api(dealReport, { oppId }),
    log: app.log,
    after: (ms, work) => app.after('the review of a deal that has just closed', ms, work),
  });
}

/** Sets the picked close reason of a deal; an empty one clears it. */
export async function set(store: Store, oppId: string, given: string): Promise<{ ok: true; reason: string } | Refused> {
  const id = oppId.trim().slice(0, 80);
  if (!id) return { ok: false, error: 'which deal?' };
  if (!store.get('opportunity', id)) return gone;
  const reason = clean(given);
  if (!reason && given.trim()) return { ok: false, error: 'That is not one of the reasons.' };
  await store.patch('opportunity', id, { closeReason: reason, closeReasonAt: reason && new Date().toISOString() });
  return { ok: true, reason };
}
