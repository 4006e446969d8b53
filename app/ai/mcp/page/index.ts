import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

panel({
  key: 'connections',
  label: 'Connections',
  icon: 'link',
  open: async (place) => (await import('./connections.ts')).openConnections(place),
});

const openSetting = async (place: HTMLElement): Promise<void> => (await import('./claude-first.ts')).openClaudeFirst(place);
settingsCard({
  tab: 'integrations',
  sub: 'ai',
  label: 'Your Claude writes first',
  icon: 'sparkle',
  open: openSetting,
  shownAgain: openSetting,
});
