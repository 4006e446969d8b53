export { _edZoneActToggle } from './activity/list.ts';
export { _roomBadgePaint } from './news/badge.ts';
export { _roomBadgePoll, _roomBadgePoll as _roomBadgeRefresh, _roomBadgeStart, _zvLeadEventPoll } from './news/polls.ts';
export { _roomNewsRing, _zvWzQuiet, _zvWzSub } from './news/ring.ts';
