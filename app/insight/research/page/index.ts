import { panel } from '#core/page/panels.ts';

panel({
  key: 'lighthouse',
  label: 'Website audits',
  icon: 'torch',
  open: async (place) => (await import('./audits-page.ts')).openAudits(place),
});
