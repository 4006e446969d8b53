import { ask } from '#core/page/ask.ts';
import { grouped } from '#core/shared/counted.ts';
import { typed } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openDialog } from '#core/page/kit.ts';
import { dynamicsStart } from '#mail/mailbox/shared/sign-ins.ts';
import {
  dynamicsEnvironment,
  dynamicsEnvironments,
  dynamicsSignOut,
  dynamicsStatus,
  syncApply,
  syncPlan,
  syncPrefs,
  syncStatus,
  type Environment,
  type PullEvery,
} from '../shared/sync.ts';
import { showLinked } from './card.ts';
import { freshWizard, type Wizard } from './state.ts';
import { drawWizard } from './steps.ts';
import './wizard.css';

let wizard = freshWizard();
let isListing = false;

/** Changes one opening of the wizard; what is answered after it was closed and opened again is dropped. */
function show(opening: Wizard, change: Partial<Wizard> = {}): void {
  Object.assign(opening, change);
  const box = document.querySelector('#zvSyncWiz[open] #zvSyncWizBox');
  if (!box || opening !== wizard) return;
  const scrolled = box.querySelector('.sync-plan')?.scrollTop ?? 0;
  box.innerHTML = drawWizard(wizard).text;
  box.querySelector('.sync-plan')?.scrollTo(0, scrolled);
  const dynamics = wizard.status?.known.find(({ connect }) => connect === 'dynamics');
  if (wizard.step === 1 && dynamics?.signedIn && !dynamics.orgUrl && !wizard.dynEnvs) void _zvSyncDynEnvs();
}

async function readStatus(opening: Wizard): Promise<void> {
  const status = await ask(syncStatus, {});
  show(opening, status.ok ? { status } : { err: status.error });
  if (status.ok) showLinked(status);
}

export function _zvSyncWizClose(): void {
  document.querySelector<HTMLDialogElement>('#zvSyncWiz')?.close();
}

export function _zvSyncWizRecord(type: string, id: string): void {
  _zvSyncWizClose();
  on._openEntityPage(type, id);
}

export async function _zvSyncWizard(): Promise<void> {
  _zvSyncWizClose();
  wizard = freshWizard();
  const layer = openDialog({ id: 'zvSyncWiz', title: 'Migrate & sync', width: 880, body: html`<div id="zvSyncWizBox"></div>` });
  layer.setAttribute('closedby', 'any');
  // Enter in a field's name would close the dialog.
  layer.addEventListener('submit', (submit) => submit.preventDefault());
  show(wizard);
  await readStatus(wizard);
}

export function _zvSyncWizGo(step: number): void {
  show(wizard, { step, err: '' });
}

export async function _zvSyncWizPick(system: string): Promise<void> {
  const opening = wizard;
  show(opening, { system, plan: null, edits: {}, run: null, err: '', step: 2 });
  const answer = await ask(syncPlan, { system });
  show(opening, answer.ok ? { plan: answer.plan } : { err: answer.error || 'the dry run failed', step: 1 });
}

export function _zvSyncWizEdit(key: string, action: string): void {
  wizard.edits[key] = { ...wizard.edits[key], action };
  show(wizard);
  document.querySelector<HTMLElement>(`#zvSyncWiz select[data-key="${CSS.escape(key)}"]`)?.focus();
}

export function _zvSyncWizLabel(key: string, label: string): void {
  wizard.edits[key] = { ...wizard.edits[key], label };
}

export async function _zvSyncWizApply(button: HTMLButtonElement): Promise<void> {
  const opening = wizard;
  button.disabled = true;
  show(opening, { step: 3, run: null, err: '' });
  const edits = Object.entries(opening.edits).map(
    ([key, { action = '', label = '' }]) => [key, action === 'skip' ? { action } : { action, label }] as const,
  );
  const answer = await ask(syncApply, { planId: opening.plan?.id ?? '', edits: Object.fromEntries(edits) });
  const err = answer.ok ? '' : answer.error || 'the import failed';
  show(opening, answer.ok ? { run: answer.run } : { err, step: 2 });
  if (answer.ok && answer.run.typesMade.length) void on._loadCustomEntityNav();
  // The import goes on when its window is closed.
  if (opening !== wizard || !document.querySelector('#zvSyncWiz[open]')) {
    on.showToast(
      answer.ok
        ? {
            kind: 'success',
            title: 'The import is done',
            msg: `${grouped(answer.run.created)} created · ${grouped(answer.run.updated)} updated`,
          }
        : { kind: 'error', title: 'The import failed', msg: err },
    );
  }
  const status = await ask(syncStatus, {});
  if (status.ok) showLinked(status);
}

export async function _zvSyncWizPrefs(button: HTMLButtonElement): Promise<void> {
  const opening = wizard;
  const { system, status } = opening;
  const prefs = {
    push: document.querySelector<HTMLInputElement>('#zvSyncPush')?.checked ?? false,
    pull: (typed('zvSyncPull') || 'manual') as PullEvery,
  };
  const known = status?.known.find(({ id }) => id === system);
  if (known) known.prefs = prefs;
  button.disabled = true;
  const answer = await ask(syncPrefs, { system, ...prefs });
  if (!answer.ok) return show(opening, { err: answer.error });
  on.showToast({ kind: 'success', title: 'Saved', msg: `zovira and ${system} will stay in step` });
  if (opening === wizard) _zvSyncWizClose();
}

/** Waits for the sign-in that the user makes in a window of its own, for five minutes at most. */
export async function _zvSyncDynSignIn(): Promise<void> {
  const opening = wizard;
  const signIn = window.open(dynamicsStart.path, 'dynamicsOAuth', 'width=520,height=700');
  for (let asks = 1; ; asks += 1) {
    await new Promise((next) => setTimeout(next, 2000));
    const answer = await ask(dynamicsStatus, {});
    const signedIn = 'signedIn' in answer && answer.signedIn;
    if (signedIn) opening.dynEnvs = null;
    if (signedIn || asks > 150 || (signIn?.closed && asks > 3)) return readStatus(opening);
  }
}

export async function _zvSyncDynEnvs(): Promise<void> {
  if (isListing) return;
  isListing = true;
  const answer = await ask(dynamicsEnvironments, {});
  isListing = false;
  show(
    wizard,
    answer.ok
      ? { dynEnvs: answer.environments ?? [] }
      : { dynEnvs: [], err: `Could not list your Dynamics environments: ${answer.error || 'no environments'}` },
  );
}

async function changeConnection(asked: Promise<{ ok: true } | { ok: false; error: string }>): Promise<void> {
  const opening = wizard;
  const answer = await asked;
  if (!answer.ok) return show(opening, { err: answer.error || 'not saved' });
  Object.assign(opening, { err: '', dynEnvs: null });
  await readStatus(opening);
}

export async function _zvSyncDynUse(): Promise<void> {
  const picked: Environment | undefined = wizard.dynEnvs?.[Number(typed('zvSyncDynEnv'))];
  if (picked) await changeConnection(ask(dynamicsEnvironment, picked));
}

export function _zvSyncDynChange(): Promise<void> {
  return changeConnection(ask(dynamicsEnvironment, { url: '', name: '' }));
}

export function _zvSyncDynSignOut(): Promise<void> {
  return changeConnection(ask(dynamicsSignOut, {}));
}
