// The backups of an organization in the settings: what a member sees of their own computer, and what those see who set it up.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { drawInto, isTicked, say, typed } from '#core/page/form-lines.ts';
import { call, element, expose } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, facts, field } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { Refused } from '#core/shared/route.ts';
import { _formatBytes } from '#book/documents/shared/file-tree.ts';
import {
  vaultImportKey,
  vaultMembers,
  vaultOpenBackup,
  vaultRun,
  vaultSettings,
  vaultSetupBegin,
  vaultSetupConfirm,
  vaultStatus,
  type MemberBackup,
  type VaultRules,
  type VaultStatus,
} from '../../shared/vault.ts';
import { bucketHtml, bucketOf, cleaned, forgetKey, keyHtml, lastGroupOf, rulesHtml, rulesIn, rulesOf, type RecoveryKey } from './parts.ts';
import '../sso.css';

const bodyId = 'zvVaultBody';
const ownId = 'zvVaultOwn';
const says = 'zvVaultMsg';
const prefix = 'zvV';

let status: VaultStatus | undefined;
/** The recovery key is on screen only for as long as this stands. */
let setup: { key: RecoveryKey; step: 'key' | 'bucket'; group: string } | undefined;
let members: { ok: true; members: MemberBackup[] } | Refused | undefined;
/** What the card was drawn from: while that stands, nothing that is being typed is drawn over. */
let drawn = '';
const signature = (): string => JSON.stringify([status, setup?.step]);
/** The rules as the form showed them when it was drawn. */
let shownRules: VaultRules | undefined;

const timeOf = (at: string | number): string => new Date(at).toLocaleString([], { dateStyle: 'medium', timeStyle: 'short' });
const line = html`<p id="${says}" class="says" role="status"></p>`;
const fail = (error: string): void => say(says, error, 'late');

function ownHtml({ lastAt, lastBytes, lastError, required, everyHours, localBlocked }: VaultStatus): Html {
  const rule = `${required ? 'Required' : 'Offered'}, every ${everyHours === 1 ? 'hour' : `${everyHours} hours`}`;
  const last = lastAt ? `${timeOf(lastAt)} · ${_formatBytes(lastBytes)}` : 'None yet';
  return html`${facts([
    ['This computer', last],
    ['Rule', rule],
    ...(localBlocked ? [['Own snapshots', 'Off: backups are kept in the organization’s storage only'] as [string, string]] : []),
  ])}
    <p class="hint">Each backup holds your records and your settings, your own life’s too. The files of your documents are not in it. Whoever has your organization’s recovery key can open it.</p>
    ${lastError && html`<p class="late">The last backup did not go through. ${lastError}</p>`}
    <div class="acts">${button({ label: 'Back up now', kind: 'line', press: call('_zvVaultRun', element) })}</div>`;
}

function openingHtml({ hasKey, fingerprint }: VaultStatus): Html {
  const check = html`<p class="hint">Key check: <span class="num">${fingerprint}</span></p>`;
  if (!hasKey)
    return html`<h3>Open a backup here</h3>
      <p>Only a computer with the organization’s recovery key can open one.</p>${check}
      ${field({ label: 'Recovery key', more: { id: 'zvVImport', 'data-enter': true, class: 'num', spellcheck: 'false', placeholder: 'ZVV1-…' }, end: button({ label: 'Use this key', small: true, press: call('_zvVaultImport', element) }) })}`;
  return html`<h3>Open a backup</h3>
    <p>Download the file from the bucket first. What comes out is a snapshot. Restore it under “Export & backup” on the computer that is to carry on: it takes the place of what is there. The last backup before an erase has the files of the documents too: copy its folder “files” into the Documents folder.</p>${check}
    ${field({ label: 'File', more: { id: 'zvVOpenPath', 'data-enter': true, spellcheck: 'false', placeholder: 'The whole path of the .zvvault file' }, end: button({ label: 'Open it', small: true, press: call('_zvVaultOpen', element) }) })}`;
}

function rulesSection(now: VaultStatus): Html {
  return html`<h3>Rules for all members</h3>
    ${rulesHtml(prefix, rulesIn(now))}
    <div class="acts">${button({ label: 'Save the rules', kind: 'line', press: call('_zvVaultSave', element) })}</div>`;
}

/** Keys of a bucket are renewed, and a recovery key can be lost. */
function renewHtml(): Html {
  return html`<details><summary>Another bucket or other keys for it</summary>${bucketHtml(prefix)}
      <div class="acts">${button({ label: 'Test the bucket and use it', kind: 'line', press: call('_zvVaultBucket', element) })}</div></details>
    <details><summary>A new recovery key</summary>
      <p>Only where the old one is lost or known to strangers. What was backed up until now opens with the old key alone.</p>
      <div class="acts">${button({ label: 'Make a new recovery key', kind: 'line', press: call('_zvVaultBegin', element) })}</div></details>`;
}

function setupHtml({ key, step, group }: NonNullable<typeof setup>): Html {
  const cancel = button({ label: 'Cancel', press: call('_zvVaultCancel') });
  if (step === 'key')
    return html`<h3>Save the recovery key</h3>${keyHtml(key, prefix, group)}${line}
      <div class="acts">${button({ label: 'Continue', kind: 'primary', press: call('_zvVaultStep2') })}${cancel}</div>`;
  return html`<h3>Where the backups go</h3>${bucketHtml(prefix)}
    ${rulesHtml(prefix, rulesIn(status))}${line}
    <div class="acts">${button({ label: 'Test the bucket and turn on', kind: 'primary', press: call('_zvVaultFinish', element) })}${cancel}</div>`;
}

function bodyHtml(now: VaultStatus): Html {
  if (setup) return setupHtml(setup);
  if (!now.configured)
    return now.canEdit
      ? html`<p>Members’ computers can be backed up into a bucket that your company owns. Each backup is sealed before it leaves the computer, and only your recovery key opens it.</p>
          <div class="acts">${button({ label: 'Set up backups', kind: 'line', press: call('_zvVaultBegin', element) })}</div>${line}`
      : html`<p>Your organization has not set up its backup storage.</p>`;
  const isAdmin = now.canEdit;
  return html`<div id="${ownId}">${ownHtml(now)}</div>${isAdmin && rulesSection(now)}${isAdmin && renewHtml()}${openingHtml(now)}${line}
    ${isAdmin && html`<h3>Members</h3><div id="zvVaultMembers"></div>`}`;
}

function draw(force: boolean = false): void {
  const card = document.getElementById(bodyId)?.closest<HTMLElement>('section');
  if (!status || !card) return;
  card.hidden = !status.inOrg;
  if (signature() === drawn && !force) return;
  drawn = signature();
  drawInto(bodyId, bodyHtml(status));
  shownRules = rulesIn(status);
  if (status.configured && status.canEdit && !setup) void _zvVaultMembers(false);
}

function take(answer: VaultStatus): void {
  status = answer;
  draw(true);
}

async function _zvVaultLoad(): Promise<void> {
  const answer = await ask(vaultStatus, {});
  if (!answer.ok) throw new Error(answer.error);
  status = answer;
  draw();
}

function standingHtml({ at, current }: MemberBackup): Html {
  if (current) return html`<span class="ok">covered</span>`;
  return html`<span class="soon">${at ? 'overdue' : 'no backup yet'}</span>`;
}
function membersHtml(): Html {
  if (!members) return html`<p class="muted">Loading…</p>`;
  if (!members.ok) return html`<p class="late">${members.error || 'Could not read the backups.'}</p>`;
  const rows = members.members.toSorted((a, b) => (a.at ?? 0) - (b.at ?? 0));
  return html`<table class="policy-table">
    <thead><tr><th>Member</th><th>Last backup</th><th>Size</th><th>Standing</th></tr></thead>
    <tbody>${rows.map(
      (member) => html`<tr>
        <td><b>${member.name || member.seatEmail || member.installId}</b>${member.hub && html` <small>HUB</small>`}<div class="muted">${member.seatEmail}</div></td>
        <td>${member.at ? timeOf(member.at) : html`<span class="muted">never</span>`}</td>
        <td>${member.bytes !== undefined && _formatBytes(member.bytes)}</td>
        <td>${standingHtml(member)}</td>
      </tr>`,
    )}</tbody>
  </table>`;
}
/** Reads the list once; `true` reads it again. */
async function _zvVaultMembers(again: boolean = true): Promise<void> {
  drawInto('zvVaultMembers', membersHtml());
  if (members && !again) return;
  members = await ask(vaultMembers, {});
  drawInto('zvVaultMembers', membersHtml());
}

async function _zvVaultBegin(pressed: HTMLButtonElement): Promise<void> {
  const done = atWork(pressed, 'Making a key…');
  const answer = await ask(vaultSetupBegin, {});
  done();
  if (!answer.ok) return fail(answer.error || 'Could not make a key.');
  setup = { key: answer, step: 'key', group: '' };
  draw(true);
}
function _zvVaultCancel(): void {
  setup = undefined;
  forgetKey();
  draw(true);
}
function _zvVaultStep2(): void {
  if (!setup) return;
  const group = cleaned(typed('zvVTyped'));
  if (!isTicked('zvVUnderstood')) return fail('Tick the box to confirm you have saved the key.');
  if (group !== lastGroupOf(setup.key)) return fail('That is not the last group of the key. Check what you saved against the key above.');
  setup = { ...setup, step: 'bucket', group };
  draw(true);
}
async function _zvVaultFinish(pressed: HTMLButtonElement): Promise<void> {
  if (!setup) return;
  const done = atWork(pressed, 'Testing the bucket…');
  const answer = await ask(vaultSetupConfirm, {
    typed: setup.group,
    understood: true,
    s3: bucketOf(prefix),
    ...rulesOf(prefix),
    rekey: status?.configured === true,
  });
  done();
  if (!answer.ok) return fail(answer.error || 'Could not turn it on');
  setup = members = undefined;
  forgetKey();
  take(answer);
  const msg = 'Members’ computers start backing up within about ten minutes. Keep the recovery key safe.';
  showToast({ kind: 'success', title: 'Organization backups are on', msg, persistent: true });
}

async function _zvVaultSave(pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  const answer = await ask(vaultSettings, changedSince(shownRules, rulesOf(prefix)));
  pressed.disabled = false;
  if (!answer.ok) return fail(answer.error || 'Could not save');
  // Who is covered follows from the rules.
  members = undefined;
  take(answer);
  showToast({ kind: 'success', title: 'Backup rules saved', msg: 'They reach each member’s app within about ten minutes.' });
}
async function _zvVaultBucket(pressed: HTMLButtonElement): Promise<void> {
  const s3 = bucketOf(prefix);
  if (!s3.bucket) return fail('Enter the name of the bucket.');
  const done = atWork(pressed, 'Testing the bucket…');
  const answer = await ask(vaultSettings, { s3 });
  done();
  if (!answer.ok) return fail(answer.error || 'Could not save');
  take(answer);
  showToast({ kind: 'success', title: 'The bucket is in use', msg: 'Each member’s app reads of it within about ten minutes.' });
}
async function _zvVaultImport(pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  const answer = await ask(vaultImportKey, { code: typed('zvVImport') });
  pressed.disabled = false;
  if (!answer.ok) return fail(answer.error || 'That key was not accepted');
  take(answer);
  showToast({ kind: 'success', title: 'This computer now holds the key', msg: 'It can open your organization’s backups.' });
}
async function _zvVaultRun(pressed: HTMLButtonElement): Promise<void> {
  const done = atWork(pressed, 'Backing up…');
  const answer = await ask(vaultRun, {});
  done();
  if (answer.ok)
    showToast({
      kind: 'success',
      title: 'Backed up',
      msg: `${_formatBytes(answer.bytes)} sealed and sent to your organization’s storage.`,
    });
  else showToast({ kind: 'error', title: 'Backup did not go through', msg: answer.error });
  const now = await ask(vaultStatus, {});
  if (!now.ok) return;
  // A backup takes its time: what was typed into the rest of the card meanwhile stays.
  status = now;
  drawn = signature();
  drawInto(ownId, ownHtml(now));
  if (document.getElementById('zvVaultMembers')) await _zvVaultMembers();
}
async function _zvVaultOpen(pressed: HTMLButtonElement): Promise<void> {
  const done = atWork(pressed, 'Opening…');
  const answer = await ask(vaultOpenBackup, { path: typed('zvVOpenPath') });
  done();
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not open it', msg: answer.error });
  const { meta, out } = answer;
  const whose = meta.name ? `${meta.name}’s backup of ${timeOf(meta.at ?? '')}. ` : '';
  showToast({ kind: 'success', title: 'Backup opened', msg: `${whose}Snapshot written to ${out}`, persistent: true });
}

interface Own {
  _zvVaultLoad: typeof _zvVaultLoad;
  _zvVaultMembers: typeof _zvVaultMembers;
  _zvVaultBegin: typeof _zvVaultBegin;
  _zvVaultCancel: typeof _zvVaultCancel;
  _zvVaultStep2: typeof _zvVaultStep2;
  _zvVaultFinish: typeof _zvVaultFinish;
  _zvVaultSave: typeof _zvVaultSave;
  _zvVaultBucket: typeof _zvVaultBucket;
  _zvVaultImport: typeof _zvVaultImport;
  _zvVaultRun: typeof _zvVaultRun;
  _zvVaultOpen: typeof _zvVaultOpen;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({
  _zvVaultLoad,
  _zvVaultMembers,
  _zvVaultBegin,
  _zvVaultCancel,
  _zvVaultStep2,
  _zvVaultFinish,
  _zvVaultSave,
  _zvVaultBucket,
  _zvVaultImport,
  _zvVaultRun,
  _zvVaultOpen,
} satisfies Own);

export async function openVault(place: HTMLElement): Promise<void> {
  drawn = '';
  members = undefined;
  place.innerHTML = card({ title: 'Organization backups', body: html`<div id="${bodyId}"></div>`, more: { hidden: true } }).text;
  await _zvVaultLoad();
}
