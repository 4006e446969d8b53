import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

panel({ key: 'sequences', label: 'Sequences', icon: 'steps', tables: ['sequence', 'followup'], open: (place) => on._seqPanelOpen(place) });
panel({
  key: 'scheduled',
  label: 'Scheduled Emails',
  icon: 'clock',
  tables: ['scheduled_email'],
  open: (place) => on._schedPanelOpen(place),
});
panel({ key: 'followups', label: 'Follow-ups', icon: 'calendarday', tables: [], open: (place) => on._followupsOpen(place) });
panel({ key: 'test', label: 'Test a template', icon: 'flask', open: (place) => on._testOpen(place) });

settingsCard({
  tab: 'integrations',
  sub: 'email',
  label: 'When sequences send',
  also: 'hours time zone weekends',
  icon: 'calendar',
  open: async (place) => (await import('./schedule-card.ts'))._loadSendSchedule(place),
});
