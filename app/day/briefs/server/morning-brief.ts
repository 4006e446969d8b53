import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Lite, Store } from '#core/server/store.ts';
import { deals as dealBook } from '#book/deals/server/door.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { tasksDue } from '#day/start/shared/tasks-due.ts';
import { type BriefItem, type BriefMeeting, type MorningBrief, morningBrief } from '../shared/morning-brief.ts';

const most = 12;
const hotFrom = 70;
const dealFields = ['name', 'stage', 'company', 'amount', 'closeDate'] as const;
type Deal = Readonly<Lite<(typeof dealFields)[number]>>;

const text = (value: unknown): string => String(value ?? '').trim();
const dayOf = (value: unknown): string => text(value).slice(0, 10);

/** Picks from a table of any size. */
async function those<Item>(items: Iterable<Item>, fits: (item: Item) => unknown): Promise<Item[]> {
  const found: Item[] = [];
  await eachInSteps(items, (item) => void (fits(item) && found.push(item)));
  return found;
}

function asItem({ id, name, amount }: Deal, day: string, ...why: unknown[]): BriefItem {
  return {
    type: 'opportunity',
    id,
    name: text(name),
    why: why.map(text).filter(Boolean).join(' · '),
    day,
    ...(Number(amount) > 0 && { amount: Number(amount) }),
  };
}

const soonest = (a: BriefItem, b: BriefItem): number => (a.day ?? '').localeCompare(b.day ?? '');

/** Open deals that have gone quiet, and those that are to close within a week. */
async function dealsOf({ store, use, now }: App): Promise<Pick<MorningBrief, 'stalling' | 'closing'>> {
  const week = localDay(new Date(now() + 7 * 86_400_000));
  const closes = ({ closeDate, stage }: Deal): boolean => Boolean(closeDate) && dayOf(closeDate) <= week && isOpen({ stage: text(stage) });
  const closing = await those(await store.findLiteSoon('opportunity', dealFields), closes);
  const stalling = await use(dealBook).stalling();
  return {
    closing: closing.map((deal) => asItem(deal, dayOf(deal.closeDate), deal.company, deal.stage)).toSorted(soonest),
    stalling: stalling.map((deal) => asItem(deal, dayOf(deal.last), deal.company, deal.why)),
  };
}

/** Leads that fit well and are no contacts yet, the best first. */
async function hotLeads(store: Store): Promise<BriefItem[]> {
  const leads = await store.findLiteSoon('lead', ['name', 'company', 'source', 'leadScore', 'converted', 'contactId']);
  const hot = await those(leads, ({ leadScore, converted, contactId }) => Number(leadScore) >= hotFrom && !converted && !contactId);
  return hot
    .toSorted((a, b) => Number(b.leadScore) - Number(a.leadScore))
    .map(({ id, name, company, source, leadScore }) => ({
      type: 'lead',
      id,
      name: text(name),
      why: [text(company), text(source), `scores ${text(leadScore)}`].filter(Boolean).join(' · '),
    }));
}

async function meetingsOf(store: Store, now: number): Promise<BriefMeeting[]> {
  const today = localDay(new Date(now));
  const activities = await store.findLiteSoon('activity', [
    'subject',
    'status',
    'meetingStart',
    'contactId',
    'companyId',
    'entityType',
    'entityId',
  ]);
  const held = await those(
    activities,
    ({ meetingStart, status }) => meetingStart && status !== 'cancelled' && localDay(new Date(text(meetingStart))) === today,
  );
  return held
    .map(({ id, subject, meetingStart, contactId, companyId, entityType, entityId }) => {
      const [type, about] = entityType && entityId ? [entityType, entityId] : contactId ? ['contact', contactId] : ['company', companyId];
      return {
        id,
        title: text(subject) || 'Meeting',
        start: text(meetingStart),
        ...(about && { ref: { type: text(type), id: text(about) } }),
      };
    })
    .toSorted((a, b) => a.start.localeCompare(b.start));
}

async function build(app: App): Promise<MorningBrief> {
  const { store, api, now } = app;
  const [due, deals, hot, meetings] = await Promise.all([api(tasksDue, {}), dealsOf(app), hotLeads(store), meetingsOf(store, now())]);
  const all = { today: due.ok ? due.rows : [], meetings, hot, ...deals };
  const summary = Object.fromEntries(Object.entries(all).map(([part, items]) => [part, items.length]));
  return { summary, ...all, hot: hot.slice(0, most), stalling: deals.stalling.slice(0, most), closing: deals.closing.slice(0, most) };
}

export const answerMorningBrief: Answered = answer(morningBrief, {}, async (_, app) => ({ ok: true, ...(await build(app)) }));
