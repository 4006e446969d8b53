import { isTicked, say, typed } from '#core/page/form-lines.ts';
import { call, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, field, toggle } from '#core/page/kit.ts';
import type { Config, ConfigChange } from '#core/shared/config.ts';
import type {} from '#book/imports/shared/config.ts';
import type {} from '#book/records/shared/export-delivery.ts';
import { _cfgRead, _cfgSave, _cfgShown } from './form.ts';

const status = 'cfgExportStatus';

/** Where the lists of records can be exported to, beside a download. */
export async function openExports(place: HTMLElement): Promise<void> {
  place.innerHTML = drawExports(await _cfgRead()).text;
  _cfgShown(status, given());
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

/** What the form says. An emptied secret is forgotten; one that still shows its mask is kept. */
const given = (): ConfigChange => ({
  exportFolder: typed('cfgExportFolder'),
  exportFirebase: isTicked('cfgExportFirebase'),
  exportFirebaseUrl: typed('cfgExportFirebaseUrl'),
  exportFirebaseAuth: typed('cfgExportFirebaseAuth') || null,
});

export async function saveExportSettings(): Promise<void> {
  say(status, 'Saving...');
  await _cfgSave(given(), status, { saved: 'Saved', failed: 'Error' });
}

interface Own {
  saveExportSettings: typeof saveExportSettings;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ saveExportSettings } satisfies Own);
