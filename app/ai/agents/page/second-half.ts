import './index.ts';
import { expose, wrap } from '#core/page/handlers.ts';
import { touches } from '#core/page/panels.ts';
import './agents.css';
import * as handlers from './handlers.ts';
import { fillWorth, joinHome } from './home-card.ts';
import { joinFrame, refreshPill } from './presence.ts';
import { isEmbedded, load } from './screen.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
joinHome();
// The menus' functions come with the other features' second halves.
queueMicrotask(joinFrame);
wrap('_zvDataApply', 'agents', (before) => (changed) => {
  before(changed);
  if (touches(changed, ['automation_pending', 'qvl_run'])) void (isEmbedded() ? load() : refreshPill());
  if (touches(changed, ['work_done'])) void fillWorth();
});
