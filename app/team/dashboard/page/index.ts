import { panel } from '#core/page/panels.ts';

panel({
  key: 'team',
  label: 'Team',
  icon: 'trophy',
  tables: ['corp_journal', 'opportunity', 'quota', 'team_member'],
  open: async (place) => (await import('./whole.ts')).openTeam(place),
});
