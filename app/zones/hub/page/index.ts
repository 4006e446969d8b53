import { expose, wrap } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';
import './news/badge.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
// The menus are drawn anew now and then, without the badge.
for (const draw of ['applyNav', 'renderHomeNav'] as const)
  wrap(draw, 'zone news', (before) => () => {
    before();
    handlers._roomBadgePaint();
  });
wrap('_zvDataApply', 'zone news', (before) => (changed) => {
  before(changed);
  if (changed.has('prospect_room')) void handlers._roomBadgePoll();
});
addEventListener('DOMContentLoaded', handlers._roomBadgeStart);
