import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

panel({
  key: 'organization',
  label: 'Organization',
  icon: 'users',
  open: async (place) => (await import('./screen/open.ts')).openOrganization(place),
});
settingsCard({
  tab: 'integrations',
  sub: 'team',
  label: 'Dave Ridu',
  icon: 'users',
  open: async (place) => (await import('./pairing-card.ts')).openPairing(place),
});
