import { ask } from '#core/page/ask.ts';
import { say } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card } from '#core/page/kit.ts';
import { syncStatus, type SyncStatus } from '../shared/sync.ts';

export function showLinked({ systems }: SyncStatus): void {
  say('cfgSyncStatus', systems.flatMap(({ label, linked }) => (linked ? `${label}: ${linked} linked` : [])).join(' · '));
}

export async function openSyncCard(place: HTMLElement): Promise<void> {
  place.innerHTML = card({
    title: 'Migrate & sync',
    body: html`<p>Bring HubSpot, Salesforce or Dynamics 365 over with its custom objects and links, and keep the two in step. You see a dry run first.</p>
      <div class="acts">${button({ label: 'Open the wizard', kind: 'line', press: call('_zvSyncWizard') })}</div>
      <p id="cfgSyncStatus" class="says" role="status"></p>`,
  }).text;
  const status = await ask(syncStatus, {});
  if (status.ok) showLinked(status);
  else say('cfgSyncStatus', status.error, 'late');
}
