/** Drafts a check-in for a buyer with an active search and no touch either way for two weeks. */
import type { App } from '#core/server/app.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { FactHolder, Job } from '#ai/agents/server/door.ts';
import { DAY, dayFrom } from '#ai/agents/shared/days.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { activitiesWith } from '#book/notes/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { messages } from '#outreach/texts/server/door.ts';
import { _smsPhonesOf } from '#outreach/texts/shared/phone.ts';
import type { MatchRow } from '../../shared/home-records.ts';
import { _bzBuyers } from '../buyers.ts';
import { knownHomes } from '../matching/known-homes.ts';
import { _bpGood } from '../matching/searches.ts';
import { _bzZonesForContact } from '../zones/zone-records.ts';

const kind = 'qvl.nudge';
const QUIET_DAYS = 14;
const MAX_PER_RUN = 6;
const searches = tableName('buyer_need');
const showingDays = tableName('showing_day');

const NEED_FIELDS = {
  priceMax: 'the top of the price range, a number',
  priceMin: 'the bottom of the price range, a number',
  preApproved: 'pre-approved, yes or no',
  preApprovalAmount: 'the pre-approval amount, a number',
  timeline: 'when they need to move',
  financingType: 'the financing type: cash, conventional, FHA or VA',
  areas: 'the areas or towns they want',
  mustHaves: 'their must-haves',
  dealBreakers: 'their deal-breakers',
};

/** One that was taken up again may still have the day on which it was closed. */
const isActive = (search: AnyRecord): boolean =>
  /^active$/i.test(firstText(search, 'searchStatus')) || (!firstText(search, 'searchStatus') && !search['closedAt']);

/** A buyer's mail may change their latest active search. */
export async function searchOf(contactId: string, { store }: App): Promise<FactHolder[]> {
  const record = (await store.find(searches, { buyerRef: `contact:${contactId}` })).findLast(isActive);
  return record ? [{ type: searches, record, fields: NEED_FIELDS }] : [];
}

function bestFits(search: AnyRecord, known: ReadonlySet<string>): string[] {
  const { rows = [] } = Object(search['matches']) as { rows?: MatchRow[] };
  const fits = _bpGood(rows)
    .filter(({ id }) => !known.has(id))
    .slice(0, 3);
  return fits.map(({ address, town, price }) => [address, town, price && fullMoney(price)].filter(Boolean).join(', '));
}

/** A buyer, and who shares a Rudi Zadu with them: a couple writes from either side. */
function householdOf(app: App, contactId: string): string[] {
  const own = _ownMailIdentity(app.loadConfig()).emails;
  const others = _bzZonesForContact(app, contactId).flatMap((zone) => _bzBuyers(app, zone.id));
  return [...new Set([contactId, ...others.filter(({ email }) => !own.includes(email)).map(({ id }) => id)])];
}

/** When the user and a household last had to do with each other other than by mail and text; now, where they are to meet. */
async function lastMet({ store, now }: App, people: string[]): Promise<number> {
  const isOn = (one: object): boolean => !/cancel/i.test(firstText(one, 'status'));
  const linked = people.flatMap((id) => store.getLinked(id));
  const days = store.findLeanIds(showingDays, linked).filter(isOn);
  const activities = (await activitiesWith(store, people, { entityId: people })).filter(isOn);
  // What they ask on their page is filed by the app, and is their word all the same.
  const notes = (await store.findAny('note', { contactId: people, entityId: people })).filter(
    (note) => !note.system || note.kind === 'zone_question',
  );
  const times = [
    ...[...activities, ...notes].map(({ createdAt }) => createdAt),
    ...activities.flatMap(({ meetingStart, completedAt }) => [meetingStart, completedAt]),
    ...days.map((day) => firstText(day, 'date')),
  ];
  return Math.max(0, ...times.map((time) => Math.min(now(), Date.parse(time ?? '') || 0)));
}

async function lastText({ store, use }: App, people: readonly string[]): Promise<number> {
  const times = people
    .flatMap((id) => _smsPhonesOf(store.get('contact', id) ?? {}))
    .map(async ({ digits }) => {
      const thread = await use(messages)._smsThread(digits, 1);
      return thread.ok ? Date.parse(thread.rows.at(-1)?.at ?? '') || 0 : 0;
    });
  return Math.max(0, ...(await Promise.all(times)));
}

export const quietBuyers: Job = {
  name: 'quiet_buyers',
  kind,
  async isOver({ entityId, at }, { app, mails }) {
    if ((await mails()).length > 0 || !(await searchOf(entityId, app)).length) return true;
    return (await lastMet(app, householdOf(app, entityId))) > Date.parse(at);
  },
  async *propose(ctx) {
    const { app, now } = ctx;
    // The mails of colleagues are on their installs, so the silence of their buyers can't be told here.
    const active = (await app.store.find(searches)).filter((search) => isActive(search) && !search.syncedFromInstall);
    if (active.length) ctx.looked(active.length, counted(active.length, 'active search', 'active searches'));
    let tried = 0;
    for (const search of active) {
      const contactId = firstText(search, 'buyerRef').replace(/^contact:/, '');
      const [buyer] = ctx.people([{ contactId }]);
      if (!buyer) continue;
      const household = householdOf(app, contactId);
      const addresses = household.flatMap((id) => addressesHeld(app.store.get('contact', id) ?? {}));
      const mail = await ctx.mail();
      const mailed = addresses.map((address) => mail.lastWith(address));
      const onFile = Math.max(Date.parse(search.createdAt ?? '') || 0, ...mailed, await lastMet(app, household));
      const touched = now - onFile < QUIET_DAYS * DAY ? onFile : Math.max(onFile, await lastText(app, household));
      const days = Math.floor((now - touched) / DAY);
      const stamp = `nudge:${contactId}:${dayFrom(touched)}:${Math.floor(days / QUIET_DAYS)}`;
      if (days < QUIET_DAYS || (await ctx.queue.seen(stamp)) || (await ctx.waits(kind, contactId))) continue;
      if (++tried > MAX_PER_RUN) return;

      const [about, fits, who] = [
        { entityType: 'contact', entityId: contactId },
        bestFits(search, await knownHomes(app, contactId)),
        buyer.name || buyer.email,
      ];
      const news = fits.length
        ? `Mention these homes, which fit their search now: ${fits.join('; ')}`
        : 'Nothing new fits their search: ask whether their wishes have changed';
      const intent = `a short, warm check-in with a home buyer. ${news}.`;
      const filed = await ctx.attempt(`quiet buyer ${contactId}`, () =>
        ctx.draft({ ...about, recipients: [buyer], intent, relatedId: search.id }),
      );
      const why = [
        `Their search is active, and there has been no touch since ${nearDay(new Date(touched))}`,
        ...fits.map((home) => `Fits: ${home}`),
      ];
      if (filed) yield { kind, stamp, ...about, who, title: `Check in with ${who}`, why, ...filed };
    }
  },
};
