import { ask } from '#core/page/ask.ts';
import { drawInto, formFoot, say, show, typed } from '#core/page/form-lines.ts';
import { call, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, field, select } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { capital } from '#core/shared/capital.ts';
import type { Config, ConfigChange } from '#core/shared/config.ts';
import { counted } from '#core/shared/counted.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import type { TransportMode } from '../../shared/config.ts';
import { releaseSealed, sealedShares, testTransport } from '../../shared/transport-routes.ts';
import { backendAddress, builtInDatabase } from '../../shared/transport-settings.ts';

const status = 'cfgShareTransportStatus';

type Key = 'shareSheetUrl' | 'supabaseUrl' | 'supabaseAnonKey' | 'supabaseTable' | 'firebaseDbUrl' | 'firebaseAuth' | 'shareHubUrl';
interface Backend {
  label: string;
  row: string;
  fields: [key: Key, label: string, type?: 'url' | 'password'][];
  expects: string;
}
const takesAndLists = 'It takes a record by POST, and answers a GET with ?to= and an address by that address’s records.';
const backends: Record<TransportMode, Backend> = {
  sheet: {
    label: 'Google Sheet relay',
    row: 'cfgShareSheetRow',
    fields: [['shareSheetUrl', 'Its address', 'url']],
    expects: takesAndLists,
  },
  supabase: {
    label: 'Supabase',
    row: 'cfgShareSupabaseRow',
    fields: [
      ['supabaseUrl', 'Project address', 'url'],
      ['supabaseAnonKey', 'Public key', 'password'],
      ['supabaseTable', 'Table'],
    ],
    expects: 'The table has the columns id (a serial), to_email (text) and record (JSON).',
  },
  firebase: {
    label: 'Firebase',
    row: 'cfgShareFirebaseRow',
    fields: [
      ['firebaseDbUrl', 'Database address', 'url'],
      ['firebaseAuth', 'Secret or token', 'password'],
    ],
    expects: 'A Realtime Database; the records stand under /transport.',
  },
  hub: {
    label: 'Hub server',
    row: 'cfgShareHubRow',
    fields: [['shareHubUrl', 'Its address', 'url']],
    expects: takesAndLists.replace('It', 'At /transport it'),
  },
};
const idOf = (key: Key): string => `cfg${capital(key)}`;

function rowOf({ row, fields, expects }: Backend, config: Config): Html {
  const inputs = fields.map(([key, label, type]) => field({ label, type, value: config[key], more: { id: idOf(key) } }));
  return html`<div id="${row}">${inputs}<p class="hint">${expects}</p></div>`;
}

export async function openBackend(place: HTMLElement): Promise<void> {
  const config = await on._cfgRead();
  // The built-in database is no setting of the user's: shown, it would be saved as one.
  const own = { ...config, firebaseDbUrl: config.firebaseDbUrl === builtInDatabase(config) ? '' : config.firebaseDbUrl };
  const choices = [{ value: '', label: 'Built-in' }, ...Object.entries(backends).map(([value, { label }]) => ({ value, label }))];
  place.innerHTML = card({
    title: 'Cross-instance Sync',
    body: html`<p id="cfgSyncEffective"></p>
      <div id="cfgSealedShares"></div>
      <details id="cfgSyncAdvanced">
        <summary>Use a backend of your own</summary>
        ${select({ label: 'Backend', value: config.shareTransport, choices, change: call('_shareTransportToggle'), more: { id: 'cfgShareTransport' } })}
        ${Object.values(backends).map((backend) => rowOf(backend, own))}
      </details>
      ${formFoot(
        status,
        button({ label: 'Test', kind: 'line', press: call('testShareTransport') }),
        button({ label: 'Save', kind: 'line', press: call('saveShareTransport') }),
      )}`,
  }).text;
  _shareTransportToggle();
  _zvSyncEffective(config);
  void on._cfgShown(status, given());
  void showSealed();
}

async function showSealed(): Promise<void> {
  const sealed = await ask(sealedShares, {});
  if (!sealed.ok || !sealed.count) return drawInto('cfgSealedShares', html``);
  drawInto(
    'cfgSealedShares',
    html`<p class="soon">
        ${counted(sealed.count, 'record')} from ${sealed.senders.join(', ') || 'someone'} can’t be opened with this computer’s keys. Ask them to share again.
      </p>
      <div class="acts">${button({ label: 'Take them off the hub', kind: 'line', press: call('_releaseSealedShares') })}</div>`,
  );
}

async function _releaseSealedShares(): Promise<void> {
  const warning = 'They are deleted there for good, also for another computer of yours that could open them.';
  if (!(await showConfirm('Take them off the hub?', [warning], 'Take them off'))) return;
  const released = await ask(releaseSealed, {});
  if (released.ok) say(status, `${counted(released.removed, 'record')} taken off the hub.`, 'ok');
  else say(status, released.error ?? '', 'late');
  await showSealed();
}

function _zvSyncEffective(config: Config): void {
  const mode = config.shareTransport;
  const host = mode === 'sheet' ? 'Google Sheet relay' : URL.parse(backendAddress(config))?.host;
  drawInto(
    'cfgSyncEffective',
    mode
      ? html`<b class="soon">Using your own backend</b> — ${mode}${host && ` · ${host}`}. Everyone you share with must use the same settings.`
      : html`<b class="ok">Using the built-in zovira backend</b> — sharing works out of the box; nothing to configure.`,
  );
  if (mode) document.getElementById('cfgSyncAdvanced')?.setAttribute('open', '');
}

function _shareTransportToggle(): void {
  for (const [mode, { row }] of Object.entries(backends)) show(row, mode === typed('cfgShareTransport'));
}

/** What the form says. An emptied secret is forgotten; one that still shows its mask is kept. */
function given(): ConfigChange {
  const values = Object.values(backends).flatMap(({ fields }) =>
    fields.map(([key, , type]) => {
      const value = typed(idOf(key));
      return [key, (type === 'url' ? wholeAddress(value) : value) || (type === 'password' ? null : '')];
    }),
  );
  return { shareTransport: typed('cfgShareTransport'), ...Object.fromEntries(values) };
}

async function saveShareTransport(): Promise<boolean> {
  say(status, 'Saving...');
  const change = given();
  const isSaved = await on._cfgSave(change, status, { saved: 'Saved', failed: 'Error' });
  if (isSaved) _zvSyncEffective(change as Config);
  return isSaved;
}

/** After a failed save it would test other settings than those in view. */
async function testShareTransport(): Promise<void> {
  if (!(await saveShareTransport())) return;
  say(status, 'Testing...');
  const tested = await ask(testTransport, {});
  if (!tested.ok) say(status, `Failed: ${tested.error || 'unknown error'}`, 'late');
  else if (tested.pulledBack) say(status, `Success — wrote a test record and read it back (${tested.transport}).`, 'ok');
  else say(status, `Wrote OK, but could not read it back — ${tested.hint || tested.pullError || 'check the transport read path.'}`, 'soon');
}

interface Own {
  _releaseSealedShares: typeof _releaseSealedShares;
  _zvSyncEffective: typeof _zvSyncEffective;
  _shareTransportToggle: typeof _shareTransportToggle;
  saveShareTransport: typeof saveShareTransport;
  testShareTransport: typeof testShareTransport;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ _releaseSealedShares, _zvSyncEffective, _shareTransportToggle, saveShareTransport, testShareTransport } satisfies Own);
