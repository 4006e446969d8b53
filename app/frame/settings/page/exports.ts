import { ask } from '#core/page/ask.ts';
import { say, typed } from '#core/page/form-lines.ts';
import { call, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, field, toggle } from '#core/page/kit.ts';
import type { Config } from '#core/shared/config.ts';
import type {} from '#book/imports/shared/config.ts';
import type {} from '#book/records/shared/export-delivery.ts';
import { readConfig, writeConfig } from '../shared/config-routes.ts';

const status = 'cfgExportStatus';

/** Where the lists of records can be exported to, beside a download. */
export async function openExports(place: HTMLElement): Promise<void> {
  const config = await ask(readConfig, {});
  if ('error' in config) throw new Error(String(config.error));
  place.innerHTML = drawExports(config).text;
  place.querySelector('form')?.addEventListener('submit', (submit) => {
    submit.preventDefault();
    void on.saveExportSettings();
  });
}

function drawExports({ exportFolder, exportFirebase = false, exportFirebaseUrl, exportFirebaseAuth }: Config): Html {
  return card({
    title: 'Exports',
    actions: button({ label: 'Export entire database…', icon: 'download', small: true, press: call('_exportAllPick') }),
    body: html`<p>A list can be exported to a download, and to these places.</p>
      <form>
        ${field({ label: 'Folder', value: exportFolder, more: { id: 'cfgExportFolder', placeholder: 'Its whole path, such as one that is synced' } })}
        ${field({ label: 'Firebase', type: 'url', value: exportFirebaseUrl, hint: 'With an address here, exports offer it whatever the switch says.', more: { id: 'cfgExportFirebaseUrl', placeholder: 'https://' } })}
        ${field({ label: 'Its secret', type: 'password', value: exportFirebaseAuth, more: { id: 'cfgExportFirebaseAuth', autocomplete: 'off' } })}
        ${toggle({ label: 'Offer Firebase for exports', checked: exportFirebase, more: { id: 'cfgExportFirebase' } })}
        <div class="acts">${button({ label: 'Save', kind: 'primary', more: { type: 'submit' } })}</div>
      </form>
      <p id="${status}" class="says" role="status"></p>`,
  });
}

/** An emptied secret is forgotten; one that still shows its mask is kept. */
export async function saveExportSettings(): Promise<void> {
  say(status, 'Saving...');
  const answer = await ask(writeConfig, {
    exportFolder: typed('cfgExportFolder'),
    exportFirebase: document.querySelector<HTMLInputElement>('#cfgExportFirebase')?.checked ?? false,
    exportFirebaseUrl: typed('cfgExportFirebaseUrl'),
    exportFirebaseAuth: typed('cfgExportFirebaseAuth') || null,
  });
  if (answer.ok) say(status, 'Saved', 'ok');
  else say(status, `Error: ${answer.error || 'failed'}`, 'late');
}

interface Own {
  saveExportSettings: typeof saveExportSettings;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ saveExportSettings } satisfies Own);
