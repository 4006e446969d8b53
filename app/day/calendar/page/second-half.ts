import './index.ts';
import { expose, wrap } from '#core/page/handlers.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import { readActivityTypes } from './activities/own-types.ts';
import './activities/section.ts';
import './calendar.css';
import * as handlers from './handlers.ts';
import { settings } from './booking/index.ts';
import './events/index.ts';
import './invites/index.ts';
import './panel/index.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

settingsCard({
  tab: 'integrations',
  sub: 'calendar',
  label: 'Booking page',
  icon: 'calendarday',
  open: async (place) => (await settings()).openBooking(place),
});

void readActivityTypes();
wrap('onEvent', 'activity types', (before) => (event) => {
  if (event.type === 'config_changed') void readActivityTypes();
  before(event);
});
