import { ask } from '#core/page/ask.ts';
import { rewriteInto, say } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card } from '#core/page/kit.ts';
import { grouped } from '#core/shared/counted.ts';
import { syncStatus, type SyncStatus } from '../shared/sync.ts';

export function showLinked({ systems, troubles }: SyncStatus): void {
  say('cfgSyncStatus', systems.flatMap(({ label, linked }) => (linked ? `${label}: ${grouped(linked)} linked` : [])).join(' · '));
  rewriteInto('cfgSyncTroubles', html`${troubles.map((trouble) => html`<p class="says late">${trouble}</p>`)}`);
}

export async function openSyncCard(place: HTMLElement): Promise<void> {
  place.innerHTML = card({
    title: 'Migrate & sync',
    body: html`<p>Bring HubSpot, Salesforce or Dynamics 365 over with its custom objects and links, and keep the two in step. You see a dry run first.</p>
      <div class="acts">${button({ label: 'Open the wizard', kind: 'line', press: call('_zvSyncWizard') })}</div>
      <p id="cfgSyncStatus" class="says" role="status"></p>
      <div id="cfgSyncTroubles"></div>`,
  }).text;
  const status = await ask(syncStatus, {});
  if (status.ok) showLinked(status);
  else say('cfgSyncStatus', status.error, 'late');
}
