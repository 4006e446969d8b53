import { expose, later, loader, on, type LaterOf, type Loader } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

panel({ key: 'shared', label: 'Shared Activities', icon: 'share', open: (place) => on.openSharedActivities(place) });

settingsCard({
  tab: 'integrations',
  sub: 'advanced',
  label: 'Cross-instance Sync',
  icon: 'refresh',
  open: async (place) => (await import('./settings/backend.ts')).openBackend(place),
});

const identityDialog: Loader<typeof import('./settings/identity.ts')> = loader(() => import('./settings/identity.ts'));
declare module '#core/page/handlers.ts' {
  interface Handlers extends LaterOf<typeof identityDialog, 'openOnboarding'> {}
}
expose(later(identityDialog, ['openOnboarding']));
