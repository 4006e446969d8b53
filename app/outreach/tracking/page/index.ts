import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({
  tab: 'integrations',
  sub: 'email',
  label: 'Tracking and unsubscribing',
  also: 'opens clicks footer opt out',
  icon: 'eye',
  open: async (place) => (await import('./settings.ts')).openTracking(place),
});
settingsCard({
  tab: 'integrations',
  sub: 'advanced',
  label: 'Tracking host',
  icon: 'link',
  open: async (place) => (await import('./settings.ts')).openTrackingHost(place),
});
