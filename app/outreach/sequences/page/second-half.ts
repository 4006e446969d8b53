import './index.ts';
import { expose, wrap } from '#core/page/handlers.ts';
import './card.ts';
import { followRun } from './follow-ups.ts';
import * as handlers from './handlers.ts';
import './sequences.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

wrap('onEvent', 'the queue of scheduled mail', (before) => (event) => {
  before(event);
  if (event.type === 'run') followRun(event);
  if (event.type === 'data' && event.tables['scheduled_email']) void handlers._refreshScheduledNavBadge();
});
void handlers._refreshScheduledNavBadge();
setInterval(handlers._refreshScheduledNavBadge, 60_000);
