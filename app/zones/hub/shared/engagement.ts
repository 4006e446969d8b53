import type { Config } from '#core/shared/config.ts';
import { _roomInternalView, hideOwn, isHousekeeping, isOwn, type Act, type Me } from './acts.ts';
import { byOwner } from './operations.ts';
import { isLive, type Zone } from './zone.ts';

/** How long a pricing request waits for the owner. */
export const OPEN_DAYS = 30;
const day = 86_400_000;

export interface Engagement {
  views: number;
  lastViewAt: string;
  lastViewName: string;
  unanswered: number;
  newCount: number;
  pings: number;
}
/** Who counts, and when. Without `me` nothing is hidden as the owner's own. */
export interface Onlooker {
  config?: Config;
  me?: Me;
  now?: number;
}

/** Acts carry the service's time, so the newest one seen tells more than this computer's clock. The owner's answers are listed, and no news. */
export function isNew(act: Act, zone: Zone, me?: Me): boolean {
  const { seenUntil, ownerSeenAt = '', repliedTo } = zone;
  return act.at > (seenUntil ?? ownerSeenAt) && !repliedTo?.includes(act.at) && !isOwn(zone, act, me);
}

/** Whether a question has its place among the published answers, or was answered on the page by the owner or their team. */
export function isAnswered({ at }: Act, zone: Pick<Zone, 'variant' | 'content' | 'activity'>): boolean {
  // A name alone could be anybody's; a reference is in the personal link.
  const isOurs = (act: Act): boolean => act.by === byOwner || Boolean(act.ref && _roomInternalView(zone, null, { ...act, name: '' }));
  return Boolean(
    zone.content?.qa?.some((entry) => entry.at === at) ||
    zone.activity?.some((act) => act?.kind === 'answer' && act.qid === at && isOurs(act)),
  );
}

/** Nothing can be priced, nor answered, on a page that is down; nor on one that a teammate shared, for it waits for them. */
export function isQuoteOpen({ kind, requested, at }: Act, zone: Zone, now: number): boolean {
  return (
    isLive(zone) &&
    !zone.teamZone &&
    kind === 'quote' &&
    requested === true &&
    !zone.quoteHandled?.[at] &&
    now - Date.parse(at) < OPEN_DAYS * day
  );
}

/** What readers did in a zone, in numbers. A visit alone is no news. */
export function _roomEngagement(zone: Zone, { config, me, now = Date.now() }: Onlooker = {}): Engagement {
  const acts = (zone.activity ?? []).filter((act) => act && !isHousekeeping(act));
  const views = acts.filter((act) => act.kind === 'view' && !_roomInternalView(zone, config ?? null, act));
  const last = views.reduce<Act | undefined>((latest, view) => (view.at > (latest?.at ?? '') ? view : latest), undefined);
  const others = acts.filter((act) => act.kind !== 'view' && !hideOwn(zone, act, me));
  const fresh = others.filter((act) => isNew(act, zone, me));
  return {
    views: views.length,
    lastViewAt: last?.at ?? '',
    lastViewName: last?.name ?? '',
    unanswered: others.filter((act) => (act.kind === 'question' ? isLive(zone) && !isAnswered(act, zone) : isQuoteOpen(act, zone, now)))
      .length,
    newCount: fresh.length,
    pings: fresh.filter(({ kind }) => kind === 'ping').length,
  };
}
