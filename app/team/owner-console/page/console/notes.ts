/** What stands above the list of installs, so that a failure doesn't read as a fleet that has gone quiet. */
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { StoredReport } from '#team/usage/shared/usage-report.ts';
import type { OwnerUsage } from '../../shared/owner-routes.ts';
import { _ownerShort } from './figures.ts';

const note = (tone: 'amber' | 'red' | 'plain', content: Html): Html => html`<div class="own-note ${tone}">${content}</div>`;
/** What went wrong, within a sentence of ours. */
const within = (error: string): string => error.replace(/\.$/, '');
const named = ({ installId, email }: Pick<StoredReport, 'installId' | 'email'>, why: string): Html =>
  html`<div><span class="num">${_ownerShort(installId, 16)}</span> ${email}<span class="muted"> — ${why}</span></div>`;

export function _ownerPartialNote({ reports }: Pick<OwnerUsage, 'reports'>): Html | '' {
  const partial = reports.filter((report) => report.partial);
  if (!partial.length) return '';
  return note(
    'amber',
    html`<b>${counted(partial.length, 'install')}</b> reported in but could not count — they are alive and reaching us; their meters failed to build, so the numbers on those rows are blank rather than zero.
      ${partial.map((report) => named(report, report.computeError || 'no reason recorded'))}`,
  );
}

export function _ownerPullNote({ usagePull }: Pick<OwnerUsage, 'usagePull'>): Html | '' {
  if (!usagePull || usagePull.ok) return '';
  const { at, error, hint } = usagePull;
  const time = at && ` (${new Date(at).toLocaleString([], { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' })})`;
  return note(
    'red',
    html`<b>These numbers are not current.</b> The last attempt to collect usage failed${time} — <span class="num">${within(error || 'no reason recorded')}</span>.
      <div>Every row below is whatever was last successfully collected, which may be old, and an install that started reporting since then cannot appear at all.</div>
      ${hint && html`<div class="muted">${hint}</div>`}`,
  );
}

const perSignup =
  'The cloud roster is keyed by email. Until the onboarding function is redeployed it reports one install per person, so a second machine belonging to the same person cannot appear here.';

export function _ownerRosterNote({
  signupRoster,
  pendingSignups,
}: Partial<Pick<OwnerUsage, 'signupRoster' | 'pendingSignups'>>): Html | '' {
  if (!signupRoster) return '';
  if (!signupRoster.ok) {
    const { reason, error } = signupRoster;
    return note(
      'amber',
      html`<b>The signup roster could not be read</b> — ${reason || 'reason not reported'}${error && ` (${within(error)})`}.
        <div>Any install that verified but has not sent a usage heartbeat yet is MISSING from this table. It has not necessarily gone away — this list simply could not ask.</div>`,
    );
  }
  const { count, installsSeen, alreadyReporting } = signupRoster;
  const remark = count > 0 && installsSeen <= count;
  return html`<p class="hint">Signup roster: <b>${count}</b> verified ${count === 1 ? 'signup' : 'signups'} covering <b>${installsSeen}</b> ${installsSeen === 1 ? 'install' : 'installs'} · ${alreadyReporting} already reporting usage above · ${pendingSignups?.length ?? 0} waiting for a first heartbeat${remark && html` <span title="${perSignup}">— one install per signup: if someone verified on two machines, redeploy the onboarding function to see both</span>`}</p>`;
}

export function _ownerTombNote({ tombstoned }: Pick<OwnerUsage, 'tombstoned'>): Html | '' {
  if (!tombstoned.length) return '';
  const restore = (installId: string): Html =>
    button({ label: 'Restore', small: true, press: call('_ownerRestoreInstall', element), more: { 'data-iid': installId } });
  return note(
    'plain',
    html`<b>${counted(tombstoned.length, 'install')}</b> removed and hidden — removed installs keep working locally; they just leave your network. Restore puts one back on this list.
      ${tombstoned.map(({ installId, name, company, email }) => html`<div class="row"><span class="num">${_ownerShort(installId, 14)}</span><span class="grow cut">${[name, company, email].filter(Boolean).join(' · ')}</span>${restore(installId)}</div>`)}`,
  );
}

export function _ownerBootNote({ reports }: Pick<OwnerUsage, 'reports'>): Html | '' {
  const failed = reports.filter(({ bootErrors = [] }) => bootErrors.length);
  if (!failed.length) return '';
  return note(
    'amber',
    html`<b>${counted(failed.length, 'install')} failed a startup step</b> — they still run, so nothing looks wrong to the person using them, but part of the app never initialised.
      ${failed.map((report) => named(report, (report.bootErrors ?? []).map(({ step, error }) => `${step || '?'}: ${error}`).join(' · ')))}`,
  );
}

const packNames: { readonly [pack: string]: string } = { real_estate: 'Real Estate', re: 'Real Estate' };

export function _ownerPacksCell({ packs }: Pick<StoredReport, 'packs'>): Html {
  if (!packs) return html`<span class="muted">—</span>`;
  const chips = Object.entries(packs.loaded).map(([pack, version]) => {
    const name = packNames[pack] ?? pack;
    const words = [name.split(/\s/)[0], version].filter(Boolean).join(' ');
    return html`<span class="own-pack" title="${name}${version && ` · v${version}`}">${words}</span> `;
  });
  const reads = Object.entries(packs.reads[new Date().toISOString().slice(0, 7)] ?? {});
  const total = reads.reduce((sum, [, count]) => sum + count, 0);
  return html`${chips}<small class="muted" title="${reads.map(([kind, count]) => `${kind} ${count}`).join(' · ')}">${total} ${total === 1 ? 'read' : 'reads'}</small>`;
}
