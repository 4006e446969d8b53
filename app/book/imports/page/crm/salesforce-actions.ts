import { nearDay } from '#book/records/shared/near-day.ts';
import { ask } from '#core/page/ask.ts';
import { isTicked, say, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, openDialog } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import type { ConfigChange } from '#core/shared/config.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { salesforceAuthUrl } from '#mail/mailbox/shared/sign-ins.ts';
import {
  _sfMapFor,
  salesforceFields,
  salesforceObjects,
  salesforcePull,
  salesforceStatus,
  type FieldPair,
  type SalesforceObject,
} from '../../shared/salesforce-fields.ts';

const status = 'cfgSfStatus';
const tickedObjects = (): SalesforceObject[] => salesforceObjects.filter((key) => isTicked(`cfgSfObj${capital(key)}`));

/** The object whose map is open, and by ticked field its target. */
export let _sfMapModalState: { objKey: SalesforceObject; sel: Map<string, string> } | null = null;

const given = (): ConfigChange => ({
  sfLoginHost: typed('cfgSfLoginHost'),
  sfClientId: typed('cfgSfClientId'),
  sfClientSecret: typed('cfgSfClientSecret') || null,
  sfObjects: Object.fromEntries(salesforceObjects.map((key) => [key, tickedObjects().includes(key)])),
});

export function _sfFormDrawn(): void {
  void on._cfgShown(status, given());
}

export async function saveSfConfig(): Promise<boolean> {
  say(status, 'Saving...');
  return on._cfgSave(given(), status, { saved: '✓ Saved — now click Connect Salesforce' });
}

export async function refreshSfStatus(): Promise<void> {
  const answer = await ask(salesforceStatus, {});
  if (!answer.ok) return;
  const { connected, username, hasClient, lastSync } = answer;
  if (!connected)
    return say(status, hasClient ? 'Not connected — click Connect Salesforce' : 'Enter your Consumer Key + Secret and Save, then Connect');
  const pulls = salesforceObjects.flatMap((key) => (lastSync[key] ? `${key} ${nearDay(lastSync[key])}` : []));
  say(status, `✓ Connected${username && ` as ${username}`}${pulls.length ? ` · last pull: ${pulls.join(', ')}` : ' · never synced'}`, 'ok');
}

/** Waits for the sign-in that the user makes in a window of its own, for five minutes at most. */
export async function connectSf(): Promise<void> {
  // Salesforce is asked by the client that is stored.
  if (!(await saveSfConfig())) return;
  say(status, 'Opening Salesforce sign-in...', 'soon');
  const [answer, before] = await Promise.all([ask(salesforceAuthUrl, {}), ask(salesforceStatus, {})]);
  if (!answer.ok) return say(status, answer.error || 'Failed', 'late');
  const signIn = window.open(answer.url, 'salesforceOAuth', 'width=560,height=720');
  // Whoever is connected already signs in anew: the earlier sign-in must not close that window.
  const wasConnected = before.ok && before.connected;
  for (let ticks = 1; ticks <= 151 && !(wasConnected && signIn?.closed); ticks += 1) {
    await new Promise((next) => setTimeout(next, 2000));
    const now = !wasConnected && (await ask(salesforceStatus, {}));
    if (!now || !now.ok || !now.connected) continue;
    signIn?.close();
    break;
  }
  await refreshSfStatus();
}

export async function sfSyncNow(full: boolean): Promise<void> {
  say(status, `${full ? 'Full re-pull' : 'Pulling changes'} from Salesforce…`, 'soon');
  const answer = await ask(salesforcePull, { objects: tickedObjects(), full });
  if (!answer.ok) return say(status, `✗ ${answer.error || 'Sync failed'}`, 'late');
  const pulled = Object.entries(answer.objects);
  const parts = pulled.map(([key, { created, updated }]) => `${key}: ${created} new, ${updated} updated`).join(' · ');
  const errors = pulled
    .flatMap(
      ([
        key,
        {
          errors: [first],
        },
      ]) => (first ? `${key}: ${first}` : []),
    )
    .join('; ');
  say(status, errors ? `⚠ ${parts} · ${errors}` : `✓ ${parts || 'Nothing is ticked.'}`, errors ? 'soon' : 'ok');
}

export function sfMapClose(): void {
  _sfMapModalState = null;
  document.querySelector<HTMLDialogElement>('#sfMapOverlay')?.close();
}

export async function sfOpenFieldMap(objKey: SalesforceObject): Promise<void> {
  const [config, offered] = await Promise.all([ask(readConfig, {}), ask(salesforceFields, { object: objKey })]);
  if ('error' in config) return say(status, String(config.error), 'late');
  const sel = new Map(_sfMapFor(config, objKey).map(({ sf, zv }) => [sf, zv]));
  const labels = new Map((offered.ok ? offered.fields : []).map(({ name, label }) => [name, label]));
  const toggle = call('sfMapToggle', element);
  const line = (name: string): Html => {
    const target = {
      value: sel.get(name),
      'data-sf-target': name,
      'aria-label': `Where ${name} lands`,
      placeholder: 'Field in zovira',
      oninput: toggle,
    };
    return html`<div class="field">${checkbox({ label: labels.get(name) ?? name, checked: sel.has(name), change: toggle, more: { 'data-sf-field': name } })}<input${attributes(target)} /></div>`;
  };
  _sfMapModalState = { objKey, sel };
  openDialog({
    id: 'sfMapOverlay',
    title: `Fields of a Salesforce ${objKey}`,
    width: 560,
    body: html`${!offered.ok && html`<p class="muted">Only the mapped fields are listed: ${offered.error}</p>`}<div class="sf-map">${[...new Set([...sel.keys(), ...labels.keys()])].map(line)}</div>`,
    actions: [
      button({ label: 'Reset to default', press: call('sfMapReset') }),
      button({ label: 'Cancel', press: call('sfMapClose') }),
      button({ label: 'Save', kind: 'primary', press: call('sfMapSave') }),
    ],
  });
}

export function sfMapToggle(changed: HTMLInputElement): void {
  const name = changed.dataset['sfField'] ?? changed.dataset['sfTarget'] ?? '';
  const [tick, target] = ['field', 'target'].map((part) =>
    document.querySelector<HTMLInputElement>(`#sfMapOverlay [data-sf-${part}="${CSS.escape(name)}"]`),
  );
  if (!tick || !target) return;
  if (changed === target && target.value.trim()) tick.checked = true;
  if (tick.checked) _sfMapModalState?.sel.set(name, target.value.trim());
  else _sfMapModalState?.sel.delete(name);
}

/** The other objects' maps are read anew, and stay as they are. */
async function saveMap(objKey: SalesforceObject, pairs: FieldPair[], saved: string): Promise<boolean> {
  const config = await ask(readConfig, {});
  if (!('error' in config))
    return on._cfgSave({ sfFieldMap: { ...config.sfFieldMap, [objKey]: pairs } }, status, { saved, failed: 'Mapping save failed' });
  say(status, `Mapping save failed: ${String(config.error)}`, 'late');
  return false;
}

export async function sfMapSave(): Promise<void> {
  if (!_sfMapModalState) return;
  const { objKey, sel } = _sfMapModalState;
  const pairs = [...sel].flatMap(([sf, zv]) => (zv ? { sf, zv } : []));
  if (await saveMap(objKey, pairs, `✓ ${objKey} mapping saved (${pairs.length} fields)`)) sfMapClose();
  else on.showToast({ kind: 'error', title: 'Mapping save failed' });
}

export async function sfMapReset(): Promise<void> {
  const objKey = _sfMapModalState?.objKey;
  if (!objKey) return;
  await saveMap(objKey, [], `✓ ${objKey} mapping reset`);
  sfMapClose();
  await sfOpenFieldMap(objKey);
}
