import { expose, later, type LaterOf, type Loader, loader, on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import type { ActivityType } from '../shared/activity-types.ts';

const types: Loader<typeof import('./activities/types-card.ts')> = loader(() => import('./activities/types-card.ts'));
const ofTypes = [
  '_atAddCancel',
  '_atAddCommit',
  '_atAddKey',
  '_atAddPreview',
  '_atRemove',
  'addActivityType',
  'renderActivityTypesList',
  'saveActivityTypes',
] as const;

type Types = LaterOf<typeof types, (typeof ofTypes)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Types {
    /** The user's own list, as Settings hold it; empty until it is read, or when there is none. */
    _activityTypes: readonly ActivityType[];
  }
}
on._activityTypes = [];
expose(later(types, ofTypes));

panel({
  key: 'activities',
  label: 'Activities',
  also: 'activity tasks meetings reminders to-dos todos',
  icon: 'activity',
  tables: ['activity'],
  open: (place) => on._actOpenPanel(place),
});

settingsCard({
  tab: 'data',
  sub: 'entities',
  label: 'Activity types',
  icon: 'calendar',
  open: async (place) => (await types()).openActivityTypes(place),
});
