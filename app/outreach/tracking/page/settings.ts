import { ask } from '#core/page/ask.ts';
import { formFoot, isTicked, say, typed } from '#core/page/form-lines.ts';
import { call, expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, field, toggle } from '#core/page/kit.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { trackHostCheck } from '../shared/hosted.ts';

const hostLine = html`<p class="hint">Through <span class="pill" data-trackhost-chip></span></p>`;
const failed = 'Could not save';
const hostStatus = 'cfgTrackHostStatus';

/** Names the host on every card that shows it; amber while it is the one that all installs share. */
function _cfgApplyTrackHost({ trackPixelBase = '', transportProxyUrl = '' }: Config): void {
  const [host, cloud] = [trackPixelBase, transportProxyUrl].map((url) => URL.parse(url)?.host);
  // A host of one's own may serve the pixel under the cloud's path.
  const isShared = trackPixelBase.endsWith(cloudPaths.trackPixelBase) && (!cloud || host === cloud);
  const isOwn = trackPixelBase !== '' && !isShared;
  const textContent = URL.parse(trackPixelBase)?.hostname || trackPixelBase || 'no host yet';
  for (const chip of document.querySelectorAll('[data-trackhost-chip]'))
    Object.assign(chip, { textContent, className: isOwn ? 'pill' : 'pill amber' });
}

export async function openTracking(place: HTMLElement): Promise<void> {
  const config = await on._cfgRead();
  const save = call('_saveUnsub');
  place.innerHTML = card({
    title: 'Tracking and unsubscribing',
    body: html`${toggle({ label: 'Track opens and clicks', checked: config.trackOpens !== false, change: call('_saveTrackOpens'), more: { id: 'cfgTrackOpens' } })}
      ${hostLine}
      <p id="cfgTrackOpensStatus" class="says" role="status"></p>
      ${toggle({ label: 'End my mail with a way to unsubscribe', checked: config.unsubEnabled !== false, change: save, more: { id: 'cfgUnsubEnabled' } })}
      ${field({ label: 'Its first sentence', value: config.unsubText, change: save, more: { id: 'cfgUnsubText', maxlength: 300, placeholder: 'Why they get this email' } })}
      <p id="cfgUnsubStatus" class="says" role="status"></p>`,
  }).text;
  _cfgApplyTrackHost(config);
  void on._cfgShown('cfgUnsubStatus', unsubscribing());
}

export async function openTrackingHost(place: HTMLElement): Promise<void> {
  const config = await on._cfgRead();
  place.innerHTML = card({
    title: 'Tracking host',
    body: html`<p>A host of your own domain keeps tracked links from looking foreign. It is tested before it is kept.</p>
      ${field({ label: 'Its open pixel', type: 'url', value: config.trackPixelBase, more: { id: 'cfgTrackPixelBase', placeholder: 'https://t.example.com/px' } })}
      ${hostLine}${formFoot(hostStatus, button({ label: 'Test and save', kind: 'line', press: call('_saveTrackHost') }))}`,
  }).text;
  _cfgApplyTrackHost(config);
}

async function _saveTrackOpens(): Promise<void> {
  const trackOpens = isTicked('cfgTrackOpens');
  const saved = trackOpens ? 'On — new sends include open/click tracking.' : 'Off — new sends have no pixel or link tracking.';
  if (await on._cfgSave({ trackOpens }, 'cfgTrackOpensStatus', { saved, failed }))
    on.showToast({ kind: 'success', title: trackOpens ? 'Email tracking on' : 'Email tracking off' });
}

/** Where the links of a host lead; nothing when it doesn't serve both them and the pixel, which would silently end all tracking. */
async function _trackHostCheck(base: string): Promise<string | undefined> {
  say(hostStatus, 'Testing…', 'soon');
  const tested = await ask(trackHostCheck, { base });
  if (tested.ok) return tested.clicks;
  say(hostStatus, `${tested.error} It was not kept.`, 'late');
  return undefined;
}

async function _saveTrackHost(): Promise<void> {
  const base = typed('cfgTrackPixelBase').replace(/\/+$/, '');
  const clicks = base && (await _trackHostCheck(base));
  if (clicks === undefined) return;
  const saved = base ? '✓ Saved — it serves the pixel and the links.' : '✓ Saved — the usual host is used.';
  if (await on._cfgSave({ trackPixelBase: base, trackClickBase: clicks }, hostStatus, { saved, failed }))
    _cfgApplyTrackHost(await on._cfgRead());
}

const unsubscribing = (): { unsubEnabled: boolean; unsubText: string } => ({
  unsubEnabled: isTicked('cfgUnsubEnabled'),
  unsubText: typed('cfgUnsubText').slice(0, 300),
});

async function _saveUnsub(): Promise<void> {
  const change = unsubscribing();
  const saved = 'Saved — every zovira-sent email ends with your sentence + the unsubscribe.';
  const isSaved = await on._cfgSave(change, 'cfgUnsubStatus', { saved, failed });
  if (isSaved && !change.unsubEnabled)
    say('cfgUnsubStatus', 'Footer off — outgoing email carries no opt-out. Bulk-sender rules require one at volume.', 'soon');
}

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _cfgApplyTrackHost(config: Config): void;
    _saveTrackOpens(): Promise<void>;
    _saveTrackHost(): Promise<void>;
    _saveUnsub(): Promise<void>;
  }
}
expose({ _cfgApplyTrackHost, _saveTrackOpens, _saveTrackHost, _saveUnsub });
