import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { say, setValue, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, openDialog } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { whoami } from '#core/shared/server.ts';
import {
  backends,
  cleanupPlurals,
  migrateStorage,
  moveLegacyData,
  scrubFieldNames,
  storageInfo,
  storageReset,
  wipeAll,
  wipeLegacyData,
  type Backend,
} from '../../shared/storage.ts';
import { _cfgRead, _cfgSave } from '../form.ts';

const status = 'migrateStatus';

/** A message of many lines, the first of them its title. With `ok` it is a question. */
function tell([title = '', ...lines]: string[], ok?: string): Promise<boolean> {
  const cancel = button({ label: 'Cancel', press: call('_dialogClose', element), more: { autofocus: true } });
  const confirm = button({ label: ok ?? 'OK', kind: 'primary', more: { type: 'submit', value: 'ok' } });
  const body = html`<p style="white-space:pre-wrap;overflow-wrap:anywhere">${lines.join('\n').replace(/^\n/, '')}</p>`;
  return new Promise((answer) =>
    openDialog({ title, width: 520, body, actions: ok ? [cancel, confirm] : confirm, closed: (how) => answer(how === 'ok') }),
  );
}

const bullets = (...items: string[]): string[] => items.map((item) => `  • ${item}`);
const buttonAt = (id: string): HTMLButtonElement | null => document.querySelector(`#${id}`);
const reloadSoon = (): void => void setTimeout(() => location.reload(), 1500);

/** Fills the fields. `chosen` is a form that the user has picked and not saved yet. */
export async function loadStorageConfig(chosen?: string): Promise<void> {
  const [config, self] = await Promise.all([_cfgRead(), ask(whoami, {})]);
  const form = chosen ?? config.storageType ?? 'sqlite';
  const live = self.ok && self.zoviraDataDirEnv && form === 'sqlite' ? self.dbPath.replace(/[\\/][^\\/]*$/, '') : '';
  setValue('cfgStorageType', form);
  const title = live && 'Managed by the app — your live database lives in the app data folder and can’t be changed here.';
  Object.assign(document.getElementById('cfgStoragePath') ?? {}, { value: live || config.storagePath, readOnly: Boolean(live), title });
  const note =
    live &&
    'Managed by the app data folder — this is where your live database is. (Not the /Applications bundle: apps can’t store data there.)';
  document.getElementById('cfgStoragePathNote')?.replaceChildren(note);
}

export async function saveStorageConfig(): Promise<void> {
  const storagePath = document.querySelector('#cfgStoragePath:read-write') && typed('cfgStoragePath');
  await _cfgSave({ storageType: typed('cfgStorageType') as Backend, ...(storagePath && { storagePath }) }, 'storageConfigStatus', {
    ms: 2000,
  });
}

export async function showMigrateStorageDialog(): Promise<void> {
  const [fromType, fromPath] = [typed('cfgStorageType') as Backend, typed('cfgStoragePath')];
  const fields = [
    { key: 'to', label: 'To which backend?', value: fromType === 'json' ? 'sqlite' : 'json', hint: 'json / xlsx / sqlite' },
    { key: 'toPath', label: 'Destination storage path', value: fromPath, hint: 'Leave blank to use the same path' },
  ];
  const given = await on._zvAskFormP(`Migrate storage from ${fromType}`, fields, { ok: 'Migrate' });
  const to = given?.['to']?.trim().toLowerCase();
  if (!to || to === fromType) return;
  const toType = backends.find((backend) => backend === to);
  if (!toType) return say(status, `✗ There is no backend called “${to}”.`, 'late');
  on.connectSSE();
  say(status, '⏳ Migrating…', 'soon');
  const answer = await ask(migrateStorage, { fromType, fromPath, toType, toPath: given?.['toPath']?.trim() || fromPath });
  if (!answer.ok) return say(status, `✗ ${answer.error}`, 'late');
  say(status, `✓ ${counted(answer.records, 'record')}`, 'ok');
  await tell(['Migration complete! Update your storage config and save.']);
}

export async function cleanupPluralEntities(): Promise<void> {
  const steps = [
    'Read companies → merge into company',
    'Read opportunities → merge into opportunity',
    'Same for contacts, leads, products',
    'Delete the plural-named files/directories after merge',
  ];
  const kept = 'Existing records keep their data; nothing is overwritten if an ID already exists in the singular store.';
  if (!(await tell(['Merge legacy plural-named stores into singular?', 'This will:', ...steps.map((step) => `• ${step}`), '', kept], 'OK')))
    return;
  const done = atWork(buttonAt('cleanupPluralBtn'), 'Cleaning...');
  const answer = await ask(cleanupPlurals, {});
  done();
  if (!answer.ok) return void (await tell([`✗ Error: ${answer.error || 'unknown'}`]));
  await tell([
    '✓ Cleanup complete',
    ...answer.report.map(({ plural, singular, merged, skipped }) => `${plural} → ${singular}: ${merged} merged, ${skipped} skipped`),
  ]);
}

export async function migrateLegacyToSqlite(): Promise<void> {
  const what =
    'This will move ALL legacy data (canonical fields, notes, opportunities, links) from contact_data.json into SQLite entity records.';
  if (!(await tell([what, 'This is safe to run multiple times. Continue?'], 'OK'))) return;
  say(status, '⏳ Migrating…', 'soon');
  const answer = await ask(moveLegacyData, {});
  if (!answer.ok) return say(status, `✗ ${answer.error}`, 'late');
  const { companies, contacts, notes, opportunities, links, activities } = answer;
  const records = ({ entities_updated, fields_stripped }: typeof companies): string =>
    `${entities_updated} updated, ${fields_stripped} fields moved`;
  const parts = [
    `Companies: ${records(companies)}`,
    `Contacts: ${records(contacts)}`,
    `Notes created: ${notes.created}`,
    `Opportunities: ${opportunities.migrated}`,
    `Links: ${links.migrated}`,
    `Activities: ${activities.migrated}`,
  ];
  say(status, `✓ ${parts.join(' · ')}`, 'ok');
  on.showToast({ kind: 'success', title: 'Migration complete', msg: 'Everything is now in SQLite' });
}

export async function scrubAllDenormalisedFields(): Promise<void> {
  say(status, '⏳ Scanning…', 'soon');
  const answer = await ask(scrubFieldNames, {});
  if (answer.ok)
    say(status, `✓ Cleaned ${counted(answer.fixed, 'record')} (${answer.contacts} contacts, ${answer.companies} companies)`, 'ok');
  else say(status, `✗ ${answer.error || 'failed'}`, 'late');
}

export async function wipeLegacyContactData(): Promise<void> {
  const warning = [
    'DESTRUCTIVE: This will wipe the entire legacy contact_data.json file.',
    'This deletes:',
    ...bullets('All notes (company + contact)', 'All custom fields', 'Any opportunities still in legacy storage'),
    '\nYour SQLite data (companies, contacts, audits, follow-ups) is NOT affected.',
    '\nOnly run this if all your data is test data and you want a clean slate.',
    '\nProceed?',
  ];
  if (!(await tell(warning, 'OK'))) return;
  const choice = [
    'Also wipe SQLite notes + opportunities for a complete clean slate?',
    'Click OK to wipe everything (legacy + SQLite notes/opps).',
    'Click Cancel to wipe ONLY legacy file.',
  ];
  const also = await tell(choice, 'OK');
  if (!(await tell(['Really? This cannot be undone.'], 'OK'))) return;
  say(status, '⏳ Wiping…', 'soon');
  const answer = await ask(wipeLegacyData, { alsoWipeSqliteNotes: also, alsoWipeSqliteOpps: also });
  if (!answer.ok) return say(status, `✗ ${answer.error}`, 'late');
  say(status, `✓ Legacy wiped.${also ? ` SQLite notes: ${answer.sqliteNotes}, opps: ${answer.sqliteOpps}.` : ''}`, 'ok');
  on.showToast({ kind: 'success', title: 'Wiped', msg: 'Refreshing in a moment' });
  reloadSoon();
}

export async function wipeAllData(): Promise<void> {
  const warning = [
    'NUCLEAR WIPE',
    'This will permanently delete:',
    ...bullets(
      'All contacts',
      'All companies',
      'All opportunities',
      'All notes',
      'All activities',
      'All email history (email_send)',
      'All received mail on this computer',
      'All recorded calls, web clips and photos of contacts',
      'All tracking of sent mail',
    ),
    ...bullets('All scheduled emails', 'All PSI audits', 'All documents', 'The contactmasterlog.xlsx file (moved to .bak)'),
    '\nWill be KEPT:',
    ...bullets('Sequence definitions (Zarudor, Lighthouse, etc.)', 'Followup templates', 'Column configs and hidden field settings'),
    '\nProceed?',
  ];
  if (!(await tell(warning, 'OK')) || !(await tell(['Last chance. Really wipe everything? This cannot be undone.'], 'Wipe'))) return;
  say(status, '⏳ Wiping…', 'soon');
  const answer = await ask(wipeAll, { confirm: 'WIPE', keepSequences: true, keepFollowups: true });
  if (!answer.ok) return say(status, `✗ ${answer.error}`, 'late');
  const said = `✓ Wiped ${counted(
    Object.values(answer.counts).reduce((sum, count) => sum + count, 0),
    'record',
  )}`;
  say(status, said, 'ok');
  on.showToast({ kind: 'success', title: 'Wiped clean', msg: `${said}. Reloading…` });
  reloadSoon();
}

export async function resetStorage(): Promise<void> {
  const info = await ask(storageInfo, {});
  if (!info.ok) return void (await tell([`Could not load storage info: ${info.error}`]));
  const there = info.items.filter(({ exists }) => exists);
  await tell([
    'RESET ENTITY STORAGE',
    'This will DELETE:',
    ...bullets(...there.filter(({ keep }) => !keep).map(({ path, label }) => `${path} (${label})`)),
    '\nKEPT (contains email send history):',
    ...bullets(...there.filter(({ keep }) => keep).map(({ path }) => path)),
    '\nYour live database stays as it is.',
    'Brand kits will be preserved.',
    '\nType WIPE in the next prompt to confirm.',
  ]);
  if ((await on._zvAskP('Type WIPE to confirm reset', '', { ok: 'Wipe', danger: true })) !== 'WIPE')
    return void (await tell(['Cancelled — nothing deleted.']));
  const done = atWork(buttonAt('resetStorageBtn'), 'Wiping...');
  const answer = await ask(storageReset, { confirm: 'WIPE', keepBrandKits: true, keepMasterlog: true });
  done();
  if (!answer.ok) return void (await tell([`✗ Error: ${answer.error || 'unknown'}`]));
  const { deleted, kitsRestored, storageType, storagePath } = answer;
  await tell([
    '✓ Storage reset complete',
    `Deleted: ${deleted.length} items`,
    `Brand kits restored: ${kitsRestored}`,
    `Storage backend: ${storageType}`,
    `Path: ${storagePath}`,
    '\nReady to re-import. Restart recommended.',
  ]);
}
