import { drawInto, rewriteInto, say, typed } from '#core/page/form-lines.ts';
import { call, event } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, pageHead } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { _zvAskModal } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { ownerNetwork, ownerStatus, ownerUsage, setUpOwner, usageTrend, type OwnerUsage } from '../../shared/owner-routes.ts';
import { _zvOwnerTrendCharts, followPointer } from './charts.ts';
import { _renderCustomers } from './customers.ts';
import { _ownerDelta, _ownerMovers, _ownerShort } from './figures.ts';
import { _ownerBootNote, _ownerPartialNote, _ownerPullNote, _ownerRosterNote, _ownerTombNote } from './notes.ts';
import { installsTable } from './install-table.ts';
import { _renderOwnerOnboard } from './onboarding.ts';
import { _ownerGetSecret, _ownerSetSecret, isLockedOut, ownerAsk } from './owner-ask.ts';
import { _renderKeyRequests, platformCard } from './platform.ts';
import { cardEl, stat, tabBar, tabNow } from './tabs.ts';
import { _renderTemplates } from './templates.ts';
import { drawVisits } from './visits.ts';

const place = (): HTMLElement | null => document.getElementById('ownerDashMount');
const fill = (mount: HTMLElement, content: Html): void => {
  mount.innerHTML = content.text;
};
const alone = (words: string, isTrouble = false): Html =>
  html`${pageHead({ title: 'Owner' })}<p class="own-alone ${isTrouble ? 'late' : 'muted'}" role="status">${words}</p>`;

/** Says why there is no answer. A console that stands open stays: much may be half written in it. */
function tellTrouble(mount: HTMLElement, words: string): void {
  if (mount.querySelector('.own-card')) showToast({ kind: 'error', title: words });
  else fill(mount, alone(words, true));
}

export async function loadOwnerDashboard(): Promise<void> {
  const mount = place();
  if (!mount) return;
  if (!mount.querySelector('.own-card')) fill(mount, alone('Loading owner dashboard…'));
  const status = await ownerAsk(ownerStatus, {}, '');
  if (!status.ok) return tellTrouble(mount, 'Owner API unavailable.');
  if (!status.ownerCapable) return fill(mount, alone('Owner features are not available in this build.'));
  if (!status.ownerMode || !status.configured) return _ownerRenderSetup(mount);
  const secret = _ownerGetSecret();
  const usage = await ownerAsk(ownerUsage, {}, secret);
  const network = await ownerAsk(ownerNetwork, {}, secret);
  const refused = [usage, network].find((answer) => !answer.ok);
  if (refused && 'status' in refused) {
    // Only a refusal says that the secret is wrong; a failure says nothing of it.
    if (!isLockedOut(refused)) return tellTrouble(mount, 'Failed to load.');
    if (secret) await _ownerSetSecret('');
    return _ownerRenderSecretEntry(mount, secret ? 'That secret was rejected.' : '');
  }
  if (usage.ok) _ownerRenderDashboard(mount, usage, secret);
}

export function _ownerRenderSetup(mount: HTMLElement): void {
  fill(
    mount,
    html`${pageHead({ title: 'Set up owner mode' })}
      <form class="own-alone" onsubmit="${call('_ownerSetup', event)}">
        <p>This instance is not yet the platform owner. Claim it by setting a secret key. Shipped instances leave this off, so the admin plane stays hidden for everyone else.</p>
        ${field({ label: 'Owner secret', type: 'password', over: true, more: { id: 'ownerSetupSecret', placeholder: 'Choose an owner secret key' } })}
        <div class="row">${button({ label: 'Claim owner mode', kind: 'primary', more: { type: 'submit' } })}</div>
        <p id="ownerSetupMsg" class="says" role="status"></p>
      </form>`,
  );
}

export async function _ownerSetup(sent: Event): Promise<void> {
  sent.preventDefault();
  const newSecret = typed('ownerSetupSecret');
  if (!newSecret) return say('ownerSetupMsg', 'Enter a secret.', 'late');
  const answer = await ownerAsk(setUpOwner, { newSecret });
  if (!answer.ok) return say('ownerSetupMsg', answer.error || 'Setup failed.', 'late');
  await _ownerSetSecret(newSecret);
  await loadOwnerDashboard();
}

/** The cloud may have another secret since. Without it, the console reads nothing from there. */
export async function _ownerChangeSecret(): Promise<void> {
  const fields = [
    { key: 'before', label: 'Until now', password: true, required: true },
    { key: 'now', label: 'From now on', password: true, required: true },
  ];
  const given = await _zvAskModal('Change the owner secret', fields, { ok: 'Change' });
  if (!given) return;
  const [before = '', newSecret = ''] = [given['before']?.trim(), given['now']?.trim()];
  const answer = await ownerAsk(setUpOwner, { newSecret }, before);
  if (!answer.ok) return void showToast({ kind: 'error', title: 'The secret was not changed', msg: answer.error });
  await _ownerSetSecret(newSecret);
  await loadOwnerDashboard();
}

export function _ownerRenderSecretEntry(mount: HTMLElement, error: string = ''): void {
  fill(
    mount,
    html`${pageHead({ title: 'Owner dashboard — locked' })}
      <form class="own-alone" onsubmit="${call('_ownerUnlock', event)}">
        <p>Type the owner secret to see usage.</p>
        ${field({ label: 'Owner secret', type: 'password', over: true, more: { id: 'ownerUnlockSecret', placeholder: 'Owner secret' } })}
        <div class="row">${button({ label: 'Unlock', kind: 'primary', more: { type: 'submit' } })}</div>
        ${error && html`<p class="late" role="alert">${error}</p>`}
      </form>`,
  );
  document.getElementById('ownerUnlockSecret')?.focus();
}

export async function _ownerUnlock(sent: Event): Promise<void> {
  sent.preventDefault();
  await _ownerSetSecret(typed('ownerUnlockSecret'));
  await loadOwnerDashboard();
}

interface Node {
  installId: string;
  email?: string | undefined;
  referredBy?: string | undefined;
}
export function _ownerTreeHtml(nodes: readonly Node[]): Html {
  const known = new Set(nodes.map(({ installId }) => installId));
  const through = Map.groupBy(nodes, ({ referredBy = '' }) => (known.has(referredBy) ? referredBy : ''));
  const below = (parent: string, level: number): (Node & { level: number })[] =>
    (through.get(parent) ?? []).flatMap(({ installId, email }) => [{ installId, email, level }, ...below(installId, level + 1)]);
  const line = ({ installId, email, level }: Node & { level: number }): Html =>
    html`<div style="padding-inline-start:${level * 16}px">${level > 0 && '↳ '}${email || _ownerShort(installId)} <small class="num muted">${_ownerShort(installId)}</small></div>`;
  const lines = below('', 0);
  return lines.length
    ? html`<div class="own-long">${lateRows(lines, line, 20)}</div>`
    : html`<p class="muted">No referral lineage yet.</p>`;
}

function headline(usage: OwnerUsage): Html {
  const live = usage.installs.filter(({ daysSinceSeen }) => daysSinceSeen === 0).length;
  const used = usage.installs.filter(({ daysSinceUsed }) => daysSinceUsed !== null && daysSinceUsed < 7).length;
  const movers = _ownerMovers(usage, 'wow');
  return html`${stat('Installs', usage.installs.length)}${stat('Live today', live)}${stat('Used this week', used)}
    ${usage.usagePull?.ok === false && html`<p class="late">These numbers are not current. ${button({ label: 'See why', small: true, press: call('setTab', 'users') })}</p>`}
    ${
      movers.length
        ? movers.map(
            ({ label, delta, pct }) => html`<div class="own-stat">${_ownerDelta(delta, pct)}<small>${label}, in a week</small></div>`,
          )
        : html`<p class="muted">The history is still filling: changes show once it is a week old.</p>`
    }`;
}

function pendingList({ pendingSignups }: OwnerUsage): Html | false {
  return (
    pendingSignups.length > 0 &&
    html`<h3>${counted(pendingSignups.length, 'install')} waiting for a first heartbeat</h3>
      ${lateRows(pendingSignups, ({ installId, email, name, company, verifiedAt }) => html`<div class="row"><span class="num">${_ownerShort(installId)}</span><span class="grow cut">${[name, company, email].filter(Boolean).join(' · ')}</span><small class="muted">${nearDay(verifiedAt)}</small></div>`, 20)}`
  );
}

const removeForm = (): Html => html`<div class="row own-acts" data-enter>
  ${field({ label: 'Install ID', bare: true, more: { id: 'ownerDelInstall', placeholder: 'inst_…' } })}${button({ label: 'Remove', kind: 'danger', small: true, press: call('_ownerDeleteById') })}
  <span id="ownerDelMsg" class="says" role="status"></span>
</div>`;

/** The console stands as it was left: what is read again is written part by part, so that nothing typed in another is lost. */
export function _ownerRenderDashboard(mount: HTMLElement, usage: OwnerUsage, secret: string): void {
  if (!document.getElementById('ownerInstalls')) {
    mount.dataset['owntabOn'] = tabNow();
    fill(
      mount,
      html`<div id="ownerHead"></div>${tabBar()}<div class="own-stats" id="ownerHeadlineMount" data-own-tab="overview"></div>
        ${cardEl('Usage trends', 'ownerTrendsMount', 'overview')}
        ${cardEl('Installs', 'ownerInstalls', 'users')}
        ${cardEl('Remove an install by its ID', 'ownerRemove', 'users', removeForm())}
        ${cardEl('Website visits', 'zvOwnVisits', 'marketing')}
        ${cardEl('Referral lineage', 'ownerLineage', 'marketing')}
        ${cardEl('Mail to new sign-ups', 'ownerOnboardMount', 'marketing')}
        ${cardEl('Customers', 'ownerCustomersMount', 'marketing')}
        ${cardEl('Message templates', 'ownerTemplatesMount', 'system')}
        ${cardEl('Platform endpoints', 'ownerPlatform', 'system', platformCard())}
        ${cardEl('Requests for keys', 'ownerKeyRequests', 'system')}`,
    );
  }
  const notes = [_ownerPullNote, _ownerPartialNote, _ownerBootNote, _ownerRosterNote, _ownerTombNote].map((draw) => draw(usage));
  const again = button({ label: 'Read again', icon: 'refresh', press: call('loadOwnerDashboard') });
  rewriteInto('ownerHead', pageHead({ title: 'Owner', count: usage.installs.length, actions: again }));
  rewriteInto('ownerHeadlineMount', headline(usage));
  // A row that was removed here went by itself.
  drawInto('ownerInstalls', html`${notes}${installsTable(usage)}${pendingList(usage)}`);
  rewriteInto('ownerLineage', _ownerTreeHtml(usage.reports));
  const cards = [_renderOwnerTrends, _renderOwnerOnboard, _renderCustomers, _renderTemplates, _renderKeyRequests, drawVisits];
  for (const draw of cards) void draw(secret).catch((error: unknown) => console.warn('[owner]', error));
}

export async function _renderOwnerTrends(secret: string): Promise<void> {
  const trend = await ownerAsk(usageTrend, {}, secret);
  const mount = document.getElementById('ownerTrendsMount');
  if (!mount) return;
  if (!trend.ok) return drawInto('ownerTrendsMount', html`<p class="late">${trend.error}</p>`);
  mount.innerHTML = html`<div id="zvTrCharts">${_zvOwnerTrendCharts(trend)}</div>`.text;
  followPointer(mount);
}
