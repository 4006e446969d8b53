import { onMac } from '#core/page/on-mac.ts';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import './import-progress.ts';
import { mirror, upload, type ImportState } from './import/state.ts';
import { run, type RunState } from './run/state.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers extends ImportState, RunState {}
}
mirror(upload);
mirror(run);
panel({
  key: 'upload',
  label: 'Import',
  also: 'csv excel spreadsheet',
  icon: 'import',
  open: async (place) => (await import('./import/screen.ts')).openImport(place),
});
panel({ key: 'run', label: 'Run', icon: 'play', open: async (place) => (await import('./run/screen.ts')).openRun(place) });
if (onMac)
  settingsCard({
    tab: 'data',
    sub: 'storage',
    label: 'Vault: Spotlight stubs',
    icon: 'search',
    open: async (place) => (await import('./mac/spotlight.ts')).openSpotlight(place),
  });
settingsCard({
  tab: 'integrations',
  sub: 'crm',
  label: 'HubSpot',
  icon: 'import',
  open: async (place) => (await import('./crm/hubspot.ts')).openHubspot(place),
});
settingsCard({
  tab: 'integrations',
  sub: 'crm',
  label: 'Pipeline CRM',
  icon: 'import',
  open: async (place) => (await import('./crm/pipeline-crm.ts')).openPipelineCrm(place),
});
settingsCard({
  tab: 'integrations',
  sub: 'crm',
  label: 'Salesforce',
  icon: 'import',
  open: async (place) => (await import('./crm/salesforce.ts')).openSalesforce(place),
});
