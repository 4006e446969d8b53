import { on } from '#core/page/handlers.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import './analysis/state.ts';

settingsCard({
  tab: 'integrations',
  sub: 'ai',
  label: 'AI provider',
  also: 'api key openai anthropic claude chatgpt',
  icon: 'sparkle',
  open: async (place) => (await import('./settings/cards.ts')).openProvider(place),
});
settingsCard({
  tab: 'integrations',
  sub: 'ai',
  label: 'Where your AI runs',
  icon: 'sparkle',
  open: async (place) => (await import('./where/card.ts')).openMix(place),
  shownAgain: () => on._aiMixLoad(),
});
settingsCard({
  tab: 'integrations',
  sub: 'ai',
  label: 'AI persona',
  icon: 'user',
  open: async (place) => (await import('./settings/cards.ts')).openPersona(place),
});
settingsCard({
  tab: 'integrations',
  sub: 'ai',
  label: 'AI audit log',
  icon: 'list',
  open: async (place) => (await import('./settings/cards.ts')).openAudit(place),
});
