import { expose, wrap } from '#core/page/handlers.ts';
import { goTo, panel } from '#core/page/panels.ts';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
// Whoever opens a record by its type and id lands on the page of its own kind.
wrap(
  '_openEntityPage',
  'work zones',
  (before) =>
    (type, id, ...rest) =>
      type === 'work_zone' ? handlers._wzOpen(id) : before(type, id, ...rest),
);

panel({
  key: 'work-zone',
  label: 'Work Zone',
  icon: 'users',
  within: () => 'shared-accounts',
  tables: ['work_zone', 'prospect_room', 'retry'],
  // It shows the zone that was opened last, as it was left.
  open: async (place) => (place.querySelector('#wzPage') ? (await import('./screens.ts')).follow(place) : goTo('shared-accounts')),
});
