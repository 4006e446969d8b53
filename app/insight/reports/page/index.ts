import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

settingsCard({ tab: 'look', label: 'Brand kits', icon: 'palette', open: (place) => on.openBrandKits(place) });

panel({
  key: 'analysis',
  label: 'Analysis',
  icon: 'chart',
  also: 'email analytics statistics opens clicks campaign results inbox health',
  tables: [],
  open: async (place) => (await import('./analysis/analysis.ts')).openAnalysis(place),
});

panel({
  key: 'reports',
  label: 'Reports',
  icon: 'table',
  tables: [],
  open: async (place) => (await import('./screen/reports.ts')).openReports(place),
});
