import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({
  tab: 'integrations',
  sub: 'email',
  label: 'When sequences send',
  icon: 'calendar',
  open: async (place) => (await import('./schedule-card.ts'))._loadSendSchedule(place),
});
