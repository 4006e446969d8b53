import { on } from '#core/page/handlers.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import './analysis/state.ts';

settingsCard({
  tab: 'integrations',
  sub: 'ai',
  label: 'Where your AI runs',
  icon: 'sparkle',
  open: async (place) => (await import('./where/card.ts')).openMix(place),
  shownAgain: () => on._aiMixLoad(),
});
