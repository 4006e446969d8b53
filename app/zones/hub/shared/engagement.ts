import type { ZoneEvent } from './room-inbox.ts';
import type { Zone } from './zone.ts';

export function isNew({ at }: ZoneEvent, { ownerSeenAt = '' }: Zone): boolean {
  return at > ownerSeenAt;
}

/** Whether a question has its place among the published answers. */
export function isAnswered({ at }: ZoneEvent, { content }: Zone): boolean {
  return content?.qa?.some((entry) => entry.at === at) ?? false;
}

/** What readers did in a zone, in numbers. A visit alone is no news. */
export function engagementOf(zone: Zone): { views: number; newCount: number; unanswered: number } {
  const { view = [], act = [] } = Object.groupBy(zone.activity ?? [], ({ kind }) => (kind === 'view' ? 'view' : 'act'));
  return {
    views: view.length,
    newCount: act.filter((event) => isNew(event, zone)).length,
    unanswered: act.filter((event) => event.kind === 'question' && !isAnswered(event, zone)).length,
  };
}
