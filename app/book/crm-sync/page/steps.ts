import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, pill, progress, row, sectionHead, select, tryAgain, waitingRows } from '#core/page/kit.ts';
import { counted, grouped } from '#core/shared/counted.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { isSystemField, type PlanField, type PlanObject } from '../shared/plan.ts';
import type { Conflict, KnownSystem, PullEvery } from '../shared/sync.ts';
import type { Wizard } from './state.ts';

const stepNames = ['Pick a system', 'Dry run', 'Import', 'Keep in step'];
const pullChoices: Record<PullEvery, string> = {
  manual: 'Only when I run the import',
  '15m': 'Every 15 minutes',
  hourly: 'Every hour',
  daily: 'Once a day',
};

/** The types whose stored name says little. */
const typeWords: Record<string, string> = { string: 'text', enum: 'pick list' };

const acts = (...buttons: Html[]): Html => html`<div class="sync-acts">${buttons}</div>`;

function dynamicsRow({ signedIn, account, orgUrl, orgName }: KnownSystem, { dynEnvs }: Wizard): Html {
  const line = (words: string, ...more: Html[]): Html => html`<div class="sync-connect"><span>${words}</span>${more}</div>`;
  const small = (label: string, name: '_zvSyncDynSignIn' | '_zvSyncDynChange' | '_zvSyncDynSignOut' | '_zvSyncDynUse'): Html =>
    button({ label, small: true, kind: 'line', press: call(name) });
  const who = account || 'your Microsoft account';
  if (!signedIn) return line('Sign in with the Microsoft account you use for Dynamics.', small('Sign in to Dynamics', '_zvSyncDynSignIn'));
  if (orgUrl) return line(`${who} · ${orgName || orgUrl}`, small('Change', '_zvSyncDynChange'));
  if (!dynEnvs) return line(`Signed in as ${who}. Finding your environments…`);
  const other = small('Use another account', '_zvSyncDynSignOut');
  if (!dynEnvs.length) return line(`Signed in as ${who}, but no Dynamics environments came back for this account.`, other);
  const choices = dynEnvs.map(({ name, url }, at) => ({ value: String(at), label: `${name} — ${url.replace(/^https:\/\//, '')}` }));
  return line(
    `Signed in as ${who}. Which environment?`,
    select({ label: 'Environment', bare: true, choices, more: { id: 'zvSyncDynEnv' } }),
    small('Use it', '_zvSyncDynUse'),
    other,
  );
}

function systemRow(system: KnownSystem, wizard: Wizard): Html {
  const { id, label, hint, connected, ready, connect } = system;
  const detail = [
    hint,
    connected ? 'connected' : 'not connected yet — connect it on this page first',
    !ready && 'its adapter is next to be built',
  ];
  const actions = html`${connected ? pill('Connected', 'green') : pill('Not connected', 'muted')}${ready ? pill('Ready') : pill('Coming', 'amber')}
    ${button({ label: 'Dry run →', small: true, kind: 'line', disabled: !connected || !ready, press: call('_zvSyncWizPick', id) })}`;
  return html`${row({ title: label, detail: detail.filter(Boolean).join(' · '), actions })}${connect === 'dynamics' && dynamicsRow(system, wizard)}`;
}

function conflictLine({ ztype, zid, field, ours, theirs, kept }: Conflict): Html {
  const side = kept === 'local' ? 'yours' : 'theirs';
  const words = `${singularLabel(ztype, on._edtDef(ztype))} · ${labelOf(field)}: yours “${String(ours ?? '')}”, theirs “${String(theirs ?? '')}” — kept ${side}`;
  return html`<li><button type="button" class="link" title="Open the record" onclick="${call('_zvSyncWizRecord', ztype, zid)}">${words}</button></li>`;
}

function pickStep(wizard: Wizard): Html {
  const pick = html`<p>Pick the system to bring over, or to keep in step with zovira. Nothing changes until step 3.</p>`;
  // Why it could not be read stands above.
  if (!wizard.status)
    return wizard.err
      ? acts(tryAgain(call('_zvSyncWizard')))
      : html`${pick}<div class="wide">${waitingRows({ rows: 3, marks: false })}</div>`;
  const { known, outbox: { pending = 0, failed, sent } = {}, conflicts = [], troubles = [] } = wizard.status;
  const queue = [
    `Queue: ${grouped(pending)} waiting to go out`,
    failed && `${grouped(failed)} failed`,
    sent && `${grouped(sent)} sent`,
    conflicts.length && `${counted(conflicts.length, 'conflict')} decided`,
  ];
  return html`${pick}
    <div class="wide">${known.map((system) => systemRow(system, wizard))}</div>
    <p class="muted">${queue.filter(Boolean).join(' · ')}</p>
    ${troubles.length > 0 && html`<ul class="sync-lines">${troubles.map((trouble) => html`<li class="late">${trouble}</li>`)}</ul>`}
    <ul class="sync-lines muted">${conflicts.slice(0, 5).map(conflictLine)}</ul>`;
}

function fieldRow(object: PlanObject, planned: PlanField, { plan, edits }: Wizard): Html {
  const key = `${object.name}.${planned.source}`;
  const name = planned.label || planned.source;
  const across = (words: string, look = ''): Html =>
    html`<tr class="${look}"><th scope="row">${name}</th><td colspan="2">${words}</td></tr>`;
  if (planned.refTo)
    return across(`becomes a link to its ${plan?.objects.find((one) => one.name === planned.refTo)?.labelSingular ?? planned.refTo}`);
  if (isSystemField(planned)) return across(`skipped — ${planned.reason}`, 'muted');
  const { action = planned.action, label = planned.label } = edits[key] ?? {};
  const choices = [
    planned.exists ? { value: 'map', label: `Into your ${labelOf(planned.target ?? '')}` } : { value: 'create', label: 'A new field' },
    { value: 'skip', label: 'Skip it' },
  ];
  const { dataType = '' } = planned;
  const kind = [typeWords[dataType] ?? dataType, planned.options?.length && `${planned.options.length} choices`]
    .filter(Boolean)
    .join(' · ');
  const naming = field({
    label: `Name of the new field for ${name}`,
    bare: true,
    value: label,
    change: call('_zvSyncWizLabel', key, value),
    end: html`<span class="muted">${kind}</span>`,
  });
  return html`<tr>
    <th scope="row">${name}${planned.note && html`<small class="muted">${planned.note}</small>`}</th>
    <td>${select({ label: `What becomes of ${name}`, bare: true, value: action, choices, change: call('_zvSyncWizEdit', key, value), more: { 'data-key': key } })}</td>
    <td class="muted">${action === 'create' ? naming : action === 'skip' && 'not brought over'}</td>
  </tr>`;
}

function dryRunStep(wizard: Wizard): Html {
  if (!wizard.plan) return waitingRows({ title: 'Reading its objects and fields…', rows: 4, marks: false });
  const table = (object: PlanObject): Html => {
    // What needs no decision stands last.
    const fields = object.fields.toSorted((a, b) => Number(isSystemField(a)) - Number(isSystemField(b)));
    return html`${sectionHead({ title: object.label, count: fields.length, actions: object.isNewType ? pill('New record type') : [] })}
      <table class="sync-fields" aria-label="${object.label}">${fields.map((one) => fieldRow(object, one, wizard))}</table>`;
  };
  const words = wizard.err
    ? 'What has come over so far stays. Import again to go on: nothing comes twice.'
    : 'This is what would come over. Change any field: nothing has changed yet, here or there.';
  return html`<p>${words}</p>
    <div class="sync-plan wide">${wizard.plan.objects.map(table)}</div>
    ${acts(button({ label: 'Back', press: call('_zvSyncWizGo', 1) }), button({ label: 'Import', kind: 'primary', press: call('_zvSyncWizApply', element) }))}`;
}

const mostErrors = 8;

function importStep({ run }: Wizard): Html {
  if (!run) return html`<p role="status">Importing… making the new fields and record types, then every record.</p>${progress('Importing')}`;
  const { created, matched, updated, linked, fieldsMade, typesMade, conflicts, errors } = run;
  return html`<h3>${errors.length ? `Done, with ${errors.length} to look at` : 'Done'}</h3>
    <ul class="sync-lines">
      <li>${grouped(created)} created · ${grouped(matched)} matched to records you had · ${grouped(updated)} updated · ${grouped(linked)} references linked</li>
      <li>${counted(fieldsMade, 'new field')}${typesMade.length > 0 && ` · new record types: ${typesMade.join(', ')}`}</li>
      ${conflicts > 0 && html`<li>${counted(conflicts, 'field')} changed on both sides — decided and logged</li>`}
      ${errors.slice(0, mostErrors).map((error) => html`<li class="late">${error}</li>`)}
      ${errors.length > mostErrors && html`<li class="muted">and ${errors.length - mostErrors} more</li>`}
    </ul>
    ${acts(button({ label: 'Keep in step →', kind: 'primary', press: call('_zvSyncWizGo', 4) }))}`;
}

function keepStep({ status, system }: Wizard): Html {
  const { label = system, prefs } = status?.known.find(({ id }) => id === system) ?? {};
  const canPush = status?.systems.find(({ id }) => id === system)?.push ?? true;
  const choices = Object.entries(pullChoices).map(([value, label]) => ({ value, label }));
  return html`<p>Where a field changed on both sides, ${label} keeps a deal’s stage, amount and close date, and zovira keeps the rest.</p>
    <p class="muted">Records that you add here stay here, and what is deleted on one side stays on the other.</p>
    ${checkbox({ label: `Send my changes back to ${label}`, checked: canPush && prefs?.push, disabled: !canPush, more: { id: 'zvSyncPush' } })}
    ${select({ label: 'Read it again', value: prefs?.pull, choices, more: { id: 'zvSyncPull' } })}
    ${acts(button({ label: 'Save', kind: 'primary', press: call('_zvSyncWizPrefs', element) }))}`;
}

export function drawWizard(wizard: Wizard): Html {
  const step = [pickStep, dryRunStep, importStep][wizard.step - 1] ?? keepStep;
  const names = stepNames.map((name, at) => html`<li aria-current="${at + 1 === wizard.step ? 'step' : 'false'}">${at + 1}. ${name}</li>`);
  return html`<ol class="sync-steps">${names}</ol>${wizard.err && html`<p class="sync-error" role="alert">${wizard.err}</p>`}${step(wizard)}`;
}
