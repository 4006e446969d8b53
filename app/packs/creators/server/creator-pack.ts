import type { App } from '#core/server/app.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { Incoming } from '#core/server/store.ts';
import { newId } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { readRef } from '#book/records/shared/ref-routes.ts';
import { dayKey, num, pointsAt, str } from '#packs/registry/shared/fields.ts';
import {
  CUTS,
  dealMoneyOf,
  deliverablesOf,
  type Anchor,
  type BrandDeal,
  type ContentCalendar,
  type ContentPiece,
  type Cut,
  type DealMoney,
  type LightPiece,
  type MediaKit,
} from '../shared/creator.ts';
import { due } from '../shared/deadlines.ts';

const dayMs = 86_400_000;
export const today = (app: App): string => localDay(new Date(app.now()));
const isPublished = ({ status }: ContentPiece): boolean => /\bpublished|evergreen/i.test(str(status));
const isScheduled = ({ status }: ContentPiece): boolean => /\bscheduled/i.test(str(status));

function light(piece: ContentPiece): LightPiece {
  const { id, name, platform, format, status, publishDate, publishTime, sponsored, deal, views, url, hook } = piece;
  return {
    id,
    name: str(name),
    platform: str(platform),
    format: str(format),
    status: str(status),
    publishDate: str(publishDate),
    publishTime: str(publishTime),
    sponsored: /^y/i.test(str(sponsored)),
    deal: str(deal),
    views: num(views),
    url: str(url),
    hook: str(hook).slice(0, 140),
  };
}

const mondayOf = (day: string): number => {
  const at = Date.parse(day);
  return at - ((new Date(at).getUTCDay() + 6) % 7) * dayMs;
};

export function calendar(app: App, type: Anchor, id: string): ContentCalendar | Reply {
  const anchor = app.store.get(type, id);
  if (!anchor) return refuse(200, `no such ${type}`);
  const pieces = app.store
    .getAll('content_piece')
    .filter((piece) => pointsAt(piece, type === 'content_series' ? 'series' : 'channel', anchor));
  const now = Date.parse(today(app));
  const weeks = new Map<number, LightPiece[]>();
  const backlog: LightPiece[] = [];
  for (const piece of pieces) {
    const day = dayKey(piece.publishDate);
    if (!day) backlog.push(light(piece));
    else if (mondayOf(day) >= now - 21 * dayMs && mondayOf(day) <= now + 49 * dayMs) {
      weeks.set(mondayOf(day), [...(weeks.get(mondayOf(day)) ?? []), light(piece)]);
    }
  }
  const order = ({ publishDate, publishTime }: LightPiece): string => `${publishDate} ${publishTime}`;
  return {
    ok: true,
    anchor: { id, name: str(anchor.name), type },
    weeks: [...weeks]
      .toSorted(([a], [b]) => a - b)
      .map(([monday, list]) => ({
        week: new Date(monday).toISOString().slice(0, 10),
        pieces: list.toSorted((a, b) => order(a).localeCompare(order(b))),
      })),
    backlog: backlog.toSorted((a, b) => a.name.localeCompare(b.name)),
    counts: {
      total: pieces.length,
      published: pieces.filter(isPublished).length,
      scheduled: pieces.filter(isScheduled).length,
      late: pieces.filter((piece) => isScheduled(piece) && dayKey(piece.publishDate) && Date.parse(dayKey(piece.publishDate)) < now).length,
    },
  };
}

/** What is done stays done when a line comes before it, goes or is worded anew: the ticks are kept by position. */
export function followDeliverables({ table, record, previous }: Incoming): void {
  if (table !== 'brand_deal' || !previous) return;
  const [deal, earlier] = [record, previous] as [BrandDeal, BrandDeal];
  const isTicked = JSON.stringify(deal.deliverablesDone) !== JSON.stringify(earlier.deliverablesDone);
  if (isTicked || str(deal.deliverables) === str(earlier.deliverables)) return;
  const [now, before] = [deliverablesOf(deal), deliverablesOf(earlier)];
  const isIn = (list: typeof now, wanted: string): boolean => list.some(({ text }) => text === wanted);
  const isDone = ({ i, text }: (typeof now)[number]): boolean => {
    const old = before[i];
    const isReworded = old && now.length === before.length && !isIn(before, text) && !isIn(now, old.text);
    return isReworded ? old.done : before.some((line) => line.done && line.text === text);
  };
  if (before.some(({ done }) => done)) deal.deliverablesDone = now.filter(isDone).map(({ i }) => i);
}

const changeable = ['status', 'paidSoFar', 'invoiceNumber', 'invoiceDate', 'paymentDue'];

export async function dealPatch(
  app: App,
  id: string,
  patch: { [field: string]: unknown },
): Promise<{ ok: true; id: string; money: DealMoney } | Reply> {
  if (!id) return refuse(200, 'id required');
  const deal = app.store.get('brand_deal', id);
  if (!deal) return refuse(200, 'no such deal');
  const texts = changeable.flatMap((field) => (field in patch ? [[field, str(patch[field])]] : []));
  const { deliverablesDone } = patch;
  const done = Array.isArray(deliverablesDone) ? deliverablesDone.map(Number).filter(Number.isFinite) : [];
  const own = { ...Object.fromEntries(texts), ...('deliverablesDone' in patch && { deliverablesDone: done }) } as Partial<BrandDeal>;
  const now = Object.keys(own).length ? await app.store.patch('brand_deal', id, own) : deal;
  return { ok: true, id, money: dealMoneyOf(now ?? deal, today(app)) };
}

const numbers = ['followers', 'avgViews', 'avgEngagement', 'rateShort', 'rateLong', 'ratePost', 'rateUsage'];
const words = ['name', 'platform', 'handle', 'url', 'niche', 'postingCadence', 'audienceAge', 'audienceSplit', 'topCountries', 'statsAsOf'];

export function kitOf(app: App, id: string): MediaKit | Reply {
  const { store } = app;
  const channel = store.get('creator_channel', id);
  if (!channel) return refuse(200, 'no such channel');
  const published = store.getAll('content_piece').filter((piece) => isPublished(piece) && pointsAt(piece, 'channel', channel));
  const top = published.toSorted((a, b) => num(b.views) - num(a.views)).slice(0, 3);
  const deals = store.getAll('brand_deal').filter((deal) => pointsAt(deal, 'channel', channel));
  const worked = deals.filter(({ status }) => /\b(?:signed|production|delivered|invoiced|paid)/i.test(str(status)));
  const fields = channel as unknown as { [field: string]: unknown };
  const { userName, ownerName, userEmail, ownerEmail } = app.loadConfig() as { [key: string]: unknown };
  return {
    ok: true,
    channel: {
      id,
      ...Object.fromEntries(words.map((field) => [field, str(fields[field])])),
      ...Object.fromEntries(numbers.map((field) => [field, num(fields[field])])),
    },
    top: top.map(({ id: pieceId, name, platform, views, likes, publishDate, url }) => {
      return {
        id: pieceId,
        name: str(name),
        platform: str(platform),
        views: num(views),
        likes: num(likes),
        publishDate: str(publishDate),
        url: str(url),
      };
    }),
    brands: [...new Set(worked.map(({ brand }) => str(brand)).filter(Boolean))],
    totals: { pieces: published.length, views: published.reduce((sum, { views }) => sum + num(views), 0) },
    you: { name: str(userName || ownerName), email: str(userEmail || ownerEmail) },
  };
}

const cutOf = ({ id, name, platform, format, status, publishDate, views }: ContentPiece): Cut => {
  return {
    id,
    name: str(name),
    platform: str(platform),
    format: str(format),
    status: str(status),
    publishDate: str(publishDate),
    views: num(views),
  };
};

/** By what each names; one that names a piece by its text alone stays with it by their link, also after a rename. */
function cutsFrom({ store }: App, piece: ContentPiece): ContentPiece[] {
  const linked = new Set(store.getLinked(piece.id));
  const isCut = (one: ContentPiece): boolean =>
    pointsAt(one, 'repurposedFrom', piece) || (linked.has(one.id) && Boolean(str(one.repurposedFrom)) && !one.repurposedFromRef);
  return store.getAll('content_piece').filter((one) => one.id !== piece.id && isCut(one));
}

export function readCuts(app: App, id: string): { ok: true; cuts: Cut[]; parent: { id: string; name: string } | null } | Reply {
  const piece = app.store.get('content_piece', id);
  if (!piece) return refuse(200, 'no such piece');
  const parent = str(piece.repurposedFrom)
    ? app.store.getAll('content_piece').find((one) => pointsAt(piece, 'repurposedFrom', one))
    : undefined;
  const cuts = cutsFrom(app, piece).filter((one) => one.id !== parent?.id);
  return { ok: true, cuts: cuts.map(cutOf), parent: parent ? { id: parent.id, name: str(parent.name) } : null };
}

export async function makeCuts(app: App, id: string): Promise<{ ok: true; made: Cut[]; existing: Cut[] } | Reply> {
  const { store } = app;
  const piece = store.get('content_piece', id);
  if (!piece) return refuse(200, 'no such piece');
  const existing = cutsFrom(app, piece);
  // By the label: a piece that was renamed since keeps its cuts.
  const taken = new Set(existing.map(({ name }) => str(name).split(' — ').at(-1)));
  const { name = '', channel, channelRef, sponsored, deal, dealRef, series, seriesRef } = piece;
  // Channels on two platforms often share a name: what the piece points at goes along.
  const own = { channel, channelRef, sponsored, deal, dealRef, series, seriesRef, hook: '', vertical: 'content_creators' };
  const from = { ...own, repurposedFrom: name || id, repurposedFromRef: `content_piece:${id}`, status: 'Idea' };
  // All are written before anybody else is answered, so that a second window finds them.
  const written = CUTS.filter(([label]) => !taken.has(label)).map(([label, platform, format]) =>
    store.put('content_piece', { id: newId('Piece-'), name: `${name} — ${label}`, platform, format, ...from }),
  );
  const made = await Promise.all(written);
  // The pages of their channel, series and deal list them as they do the piece.
  const related = [id, ...[channelRef, seriesRef, dealRef].flatMap((reference) => readRef(reference)?.[1] ?? [])];
  for (const cut of made) for (const other of related) await store.link(cut.id, other).catch(() => {});
  return { ok: true, made: made.map(cutOf), existing: existing.map(cutOf) };
}

export function whatIsDue(app: App, within: number): ReturnType<typeof due> {
  return due(app.store.getAll('brand_deal') as never, app.store.getAll('content_piece') as never, today(app), within || 3);
}
