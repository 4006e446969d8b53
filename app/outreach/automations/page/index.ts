import { on, wrap } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({
  tab: 'automations',
  label: 'Automations',
  also: 'rules triggers',
  icon: 'zap',
  open: (place) => on._engOpen(place),
  shownAgain: () => on._engLoad(),
});

panel({
  key: 'auto-drafts',
  label: 'AI drafts',
  icon: 'wand',
  tables: ['email_send'],
  open: (place) => on._adOpen(place),
  refresh: (place) => place.querySelector('textarea:focus') ?? on.loadAutoDrafts({ quietly: true }),
});

wrap('goPanel', 'automations', (before) => (name) => (name === 'config:automations' ? on._zvOpenAutomations() : before(name)));
