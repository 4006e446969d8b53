import './phone.css';
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { mayTakeOut } from '#core/page/download.ts';
import { drawInto, formFoot, rewriteInto, say, show, typed } from '#core/page/form-lines.ts';
import { call, element, expose, on, wrap } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, sectionHead, select } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { request } from '#core/shared/route.ts';
import * as routes from '../shared/devices.ts';
import { qrCode } from '#core/page/qr-code.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';

const bundleStatus = 'devBundleStatus';
const selections = [
  { value: 'recent', label: 'The 50 touched last' },
  { value: 'deals', label: 'Only my deals' },
];

const noAddress = 'No private network address — is this Mac on wifi?';

let _lanState = { enabled: false };
const dayOf = (time: string): string => _cfDayOf(time);

export async function openCard(place: HTMLElement): Promise<void> {
  place.innerHTML = card({
    title: 'Phone & LAN sync',
    actions: button({ label: 'Mobile log', small: true, press: call('goPanel', 'company-hub') }),
    body: html`<p>A phone on the same network looks up your people and accounts, and saves notes straight to this computer.</p>
      <div id="lanActs" class="acts"></div>
      <div id="lanQr" hidden></div>
      <div id="lanTokens"></div>
      ${sectionHead({ title: 'Companion app', actions: button({ label: 'Pair the app', small: true, press: call('_devMint') }) })}
      <div id="devList"></div>
      ${select({ label: 'Accounts to carry', value: 'recent', choices: selections, more: { id: 'devSelection' } })}
      ${formFoot(
        bundleStatus,
        button({ label: 'Download as a file', press: call('_devExport') }),
        button({ label: 'Send to my phones', kind: 'line', press: call('_devPush', element) }),
      )}`,
  }).text;
  await Promise.all([_lanLoad(), _devLoad()]);
}

async function _lanLoad(): Promise<void> {
  const state = await ask(routes.lanState, {});
  if (!state.ok) return drawInto('lanTokens', html`<p class="late">${state.error}</p>`);
  _lanState = state;
  const { enabled } = state;
  rewriteInto(
    'lanActs',
    html`${button({ label: enabled ? 'Turn LAN sync off' : 'Turn LAN sync on', kind: 'line', press: call('_lanToggle') })}
    ${enabled && button({ label: 'Pair a phone', kind: 'line', icon: 'qr', press: call('_lanMint') })}`,
  );
  _lanRenderTokens(state.tokens);
}

function _lanRenderTokens(tokens: routes.ListedToken[]): void {
  const rows = tokens.map(({ id, label, expired, expiresAt, lastSeenAt }) => {
    const life = expired ? html`<span class="late">expired</span>` : `expires ${dayOf(expiresAt)}`;
    const use = lastSeenAt ? `used ${dayOf(lastSeenAt)}` : html`<span class="soon">never used</span>`;
    return html`<div class="phone-line"><span>${label || 'Phone'} · ${life} · ${use}</span>${button({ label: 'Revoke', small: true, press: call('_lanRevoke', id) })}</div>`;
  });
  rewriteInto('lanTokens', html`${rows.length > 0 && sectionHead({ title: 'Paired devices' })}${rows}`);
}

async function _lanToggle(): Promise<void> {
  const enabled = !_lanState.enabled;
  const lines = [
    'While this is on, this Mac answers on your local network — but only to a device holding a pairing code you issue here.',
    'Pair on networks you trust. Revoke a device any time from this panel.',
  ];
  if (enabled && !(await showConfirm('Turn on LAN sync?', lines, 'Turn it on'))) return;
  await ask(routes.enableLan, { enabled });
  show('lanQr', false);
  await _lanLoad();
}

function showInBox(content: Html): void {
  show('lanQr', true);
  drawInto('lanQr', content);
}
const sayInBox = (words: string, tone = 'late'): void => showInBox(html`<p class="${tone}">${words}</p>`);

const scannable = (text: string, otherwise: Html): Promise<Html> =>
  qrCode(text, { cellSize: 4, margin: 1 }).then(
    (code) => html`<div class="qr-card">${code}</div>`,
    () => otherwise,
  );

async function _lanMint(): Promise<void> {
  sayInBox('Minting…', 'muted');
  const minted = await ask(routes.mintLanToken, { label: 'Phone', days: 30 });
  if (!minted.ok) return sayInBox(minted.error || 'mint failed');
  const { id, addresses, port, token, expiresAt, blocked } = minted;
  if (!addresses[0]) {
    // Nobody will ever see this token.
    await ask(routes.revokeLanToken, { id });
    return sayInBox(noAddress);
  }
  const link = `http://${addresses[0].address}:${port}/m?lan=${token}`;
  showInBox(html`${await scannable(link, html`<a href="${link}">${link}</a>`)}
    <p>Scan with your phone camera on the same wifi.</p>
    ${blocked && html`<p class="late">This computer doesn’t answer at that address (${blocked}). If a firewall is on, let zovira through it first.</p>`}
    <p class="hint">Expires ${dayOf(expiresAt)} · shown once — mint another any time.</p>
    ${addresses.length > 1 && html`<p class="hint">This Mac has more than one address; if the scan fails, it is on the other network.</p>`}`);
  await _lanLoad();
}

async function _lanRevoke(id: string): Promise<void> {
  const lines = ['That phone stops reaching this computer. Pair it again any time.'];
  if (!(await showConfirm('Revoke this phone?', lines, 'Revoke'))) return;
  await ask(routes.revokeLanToken, { id });
  await _lanLoad();
}

async function _devMint(): Promise<void> {
  sayInBox('Minting…', 'muted');
  const minted = await ask(routes.mintPairCode, {});
  if (!minted.ok) return sayInBox(minted.error);
  const { code, relay, port, addresses } = minted;
  const near = _lanState.enabled ? addresses.map(({ address }) => `http://${address}:${port}`) : [];
  if (!relay && !near.length)
    return sayInBox(
      _lanState.enabled
        ? noAddress
        : 'A phone could not reach this computer. Turn on LAN sync, or verify your sharing identity in My Info.',
    );
  showInBox(html`${await scannable(JSON.stringify({ code, near, relay }), html``)}
    <p>Scan this in the companion app, or type <b>${code}</b>.</p>
    <p class="hint">It works once, within ten minutes.</p>`);
}

function drawDevices(devices: routes.PublicDevice[]): void {
  const rows = devices.map(({ id, label, platform, fingerprint, active, cloud }) => {
    const facts = [label, platform, fingerprint, !active ? 'revoked' : !cloud && 'this network only'].filter(Boolean).join(' · ');
    const revoke = button({ label: active ? 'Revoke' : 'Revoke again', small: true, press: call('_devRevoke', id) });
    return html`<div class="phone-line" data-dev-id="${id}"><span class="${!active && 'muted'}">${facts}</span>${revoke}</div>`;
  });
  rewriteInto('devList', html`${rows}`);
}

async function _devLoad(): Promise<void> {
  const status = await ask(routes.deviceStatus, {});
  if (!status.ok) return say(bundleStatus, status.error, 'late');
  drawDevices(status.devices);
  const last = status.lastBundle;
  say(bundleStatus, last ? `${counted(last.accounts, 'account')} sent on ${dayOf(last.at)}.` : 'No accounts were sent to a phone yet.');
}

/** A phone has scanned its code, or was used: whoever waits beside it sees so here. */
async function followPhones(): Promise<void> {
  const [status] = await Promise.all([ask(routes.deviceStatus, {}), _lanLoad()]);
  if (status.ok) drawDevices(status.devices);
}
wrap('onEvent', 'phones on screen', (before) => (event) => {
  before(event);
  if (event.type === 'config_changed' && document.getElementById('devList')) void followPhones();
});

async function _devRevoke(id: string): Promise<void> {
  const label = document
    .querySelector(`#devList [data-dev-id="${CSS.escape(id)}"]`)
    ?.textContent.split('·')[0]
    ?.trim();
  const lines = [
    'That phone stops reaching this computer, and its key comes down so nothing new is sealed to it.',
    'Anything already sent to it stays readable on that phone — revoking cannot reach back and unsend.',
    'Pair it again any time; it will get a new identity.',
  ];
  if (!(await showConfirm(`Revoke ${label || 'this app'}?`, lines, 'Revoke'))) return;
  const revoked = await ask(routes.revokeDevice, { id });
  const msg =
    'That phone can no longer reach this computer, but its key is still published — new shares could still be sealed to it. Check your connection and revoke again.';
  if (revoked.ok && !revoked.unpublished) on.showToast({ kind: 'warning', title: 'Revoked here, not in the cloud', msg });
  await Promise.all([_devLoad(), _lanLoad()]);
}

const chosen = (): routes.AccountChoice => ({ myDeals: typed('devSelection') === 'deals' });

async function _devPush(pressed: HTMLButtonElement): Promise<void> {
  const rest = atWork(pressed, 'Sending…');
  const pushed = await ask(routes.pushBundle, chosen());
  rest();
  if (pushed.ok) await _devLoad();
  else say(bundleStatus, `Not sent: ${pushed.error}`, 'late');
}

async function _devExport(): Promise<void> {
  if (await mayTakeOut())
    Object.assign(document.createElement('a'), { href: request(routes.bundleFile, chosen()).path, download: '' }).click();
}

interface Own {
  _lanLoad: typeof _lanLoad;
  _lanToggle: typeof _lanToggle;
  _lanMint: typeof _lanMint;
  _lanRevoke: typeof _lanRevoke;
  _lanRenderTokens: typeof _lanRenderTokens;
  _devLoad: typeof _devLoad;
  _devMint: typeof _devMint;
  _devRevoke: typeof _devRevoke;
  _devPush: typeof _devPush;
  _devExport: typeof _devExport;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({
  _lanLoad,
  _lanToggle,
  _lanMint,
  _lanRevoke,
  _lanRenderTokens,
  _devLoad,
  _devMint,
  _devRevoke,
  _devPush,
  _devExport,
} satisfies Own);
