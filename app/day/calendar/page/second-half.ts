import './index.ts';
import { expose, wrap } from '#core/page/handlers.ts';
import { readActivityTypes } from './activities/own-types.ts';
import './activities/section.ts';
import './calendar.css';
import * as handlers from './handlers.ts';
import './invites/index.ts';
import './panel/index.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

void readActivityTypes();
wrap('onEvent', 'activity types', (before) => (event) => {
  if (event.type === 'config_changed') void readActivityTypes();
  before(event);
});
