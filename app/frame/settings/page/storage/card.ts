import { formFoot } from '#core/page/form-lines.ts';
import { call, expose, value } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, field, sectionHead, select } from '#core/page/kit.ts';
import * as actions from './actions.ts';

type Own = typeof actions;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(actions);

const forms = [
  { value: 'sqlite', label: 'SQLite (the live database)' },
  { value: 'json', label: 'An older folder: JSON files' },
  { value: 'xlsx', label: 'An older folder: workbooks' },
  { value: 'directory', label: 'An older folder: a file a record' },
];

export async function openStorage(place: HTMLElement): Promise<void> {
  place.innerHTML = card({
    title: 'Storage',
    body: html`<p>Your records live in one SQLite database. An older folder can be read into it, and a copy written out.</p>
      ${select({ label: 'Backend', choices: forms, change: call('loadStorageConfig', value), more: { id: 'cfgStorageType' } })}
      ${field({ label: 'Folder', more: { id: 'cfgStoragePath' } })}
      <p id="cfgStoragePathNote" class="hint"></p>
      ${formFoot('storageConfigStatus', button({ label: 'Save', kind: 'line', press: call('saveStorageConfig') }), button({ label: 'Migrate…', kind: 'line', press: call('showMigrateStorageDialog') }))}
      ${sectionHead({ title: 'Maintenance' })}
      <div class="acts">
        ${button({ label: 'Clean Plural Stores', kind: 'line', press: call('cleanupPluralEntities'), more: { id: 'cleanupPluralBtn' } })}
        ${button({ label: 'Move legacy data in', kind: 'line', press: call('migrateLegacyToSqlite') })}
        ${button({ label: 'Scrub field names', kind: 'line', press: call('scrubAllDenormalisedFields') })}
      </div>
      ${formFoot(
        'migrateStatus',
        button({ label: 'Wipe legacy data', kind: 'danger', press: call('wipeLegacyContactData') }),
        button({ label: 'Reset Storage', kind: 'danger', press: call('resetStorage'), more: { id: 'resetStorageBtn' } }),
        button({ label: 'Wipe all data', kind: 'danger', press: call('wipeAllData') }),
      )}`,
  }).text;
  await actions.loadStorageConfig();
}
