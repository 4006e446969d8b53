/** Asks a new user for their line of work, and sets up what it needs. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { _entityIconHtml } from '#core/page/icons/stored.ts';
import { button, checkbox, openDialog } from '#core/page/kit.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { packList, type PackRow } from '#packs/registry/shared/pack.ts';
import { setupChanged } from '../guide.ts';

interface SetupDialog {
  packs: PackRow[];
  step: 1 | 2 | 3;
  pick: string;
  /** Example records are wanted too. */
  sample: boolean;
  busy: boolean;
  /** How the install ended, or why the last press came to nothing. */
  said: string;
  failed: boolean;
}
export const _zvSetupState: SetupDialog = { packs: [], step: 1, pick: '', sample: false, busy: false, said: '', failed: false };

export const _zvSetupPackById = (packId: string): PackRow | undefined => _zvSetupState.packs.find(({ id }) => id === packId);
const picked = (): PackRow | undefined => _zvSetupPackById(_zvSetupState.pick);

export async function _zvSetupPacks(): Promise<PackRow[]> {
  const answer = await ask(packList, {});
  return (_zvSetupState.packs = answer.ok ? answer.packs : []);
}

/** The question whether the user's company sent them goes first; it comes back here when it is answered. */
async function orgAsksFirst(): Promise<boolean> {
  try {
    return await on._zvFirstOrg();
  } catch {
    return false;
  }
}

export async function openSetup(force: boolean): Promise<void> {
  if (!force && (await orgAsksFirst())) return;
  if (!(await _zvSetupPacks()).length) return;
  Object.assign(_zvSetupState, { step: 1, pick: '', sample: false, busy: false, said: '', failed: false });
  if (!document.querySelector('dialog#zvSetupOv[open]')) {
    const body = html`<div id="zvSetupBody" aria-live="polite"></div>`;
    const dialog = openDialog({ id: 'zvSetupOv', title: 'Welcome to zovira', width: 760, body });
    // The first thing that a new user sees marked is not the way out.
    dialog.tabIndex = -1;
    dialog.focus();
  }
  _zvSetupRender();
}

/** The steps of the tour, and which of them shows. */
export const _TOUR_STEPS = ['pick', 'look', 'done'] as const;
export let _TOUR_IDX = 0;

/** How far the user is. */
export function _tourDots(): Html {
  const dots = _TOUR_STEPS.map((_, at) => html`<i${attributes({ class: at === _TOUR_IDX && 'now' })}></i>`);
  return html`<span class="tour-dots" role="img" aria-label="Step ${_TOUR_IDX + 1} of ${_TOUR_STEPS.length}">${dots}</span>`;
}

export function _zvSetupHead(title: string, sub: string): Html {
  return html`<h3>${title}</h3>
    <p class="muted">${sub}</p>`;
}

function foot(left: Html, right: Html | '' = ''): Html {
  const { said, failed } = _zvSetupState;
  return html`${failed && html`<p class="wiz-error" role="alert">${said}</p>`}
    <div class="setup-foot">${left}<span class="grow"></span>${_tourDots()}<span class="grow"></span>${right}</div>`;
}

export function _zvSetupStep1(): Html {
  const one = ({ id, label, icon, tagline }: PackRow): Html =>
    html`<button type="button" onclick="${call('_zvSetupPick', id)}"><b>${_entityIconHtml(icon, 18)}${label}</b><small>${tagline}</small></button>`;
  return html`${_zvSetupHead('What kind of work do you do?', 'zovira then brings the records and pages that this work needs.')}
    <div class="wiz-tiles">${_zvSetupState.packs.map(one)}</div>
    ${foot(button({ label: 'None of these', press: call('_zvSetupSkip') }))}`;
}

const typeWord = (count: number, word: string): string => `${count} ${word}${count === 1 ? '' : 's'}`;

/** What installing the pack would do to this install. */
function verdict({ plan, feature, label }: PackRow): string {
  const [add, ext] = [plan.add.length, plan.extend.length];
  if (add) return `Adds ${typeWord(add, 'record type')}${ext ? ` and brings ${ext} you already have up to date` : ''}`;
  if (ext) return `Brings ${typeWord(ext, 'type')} up to date`;
  return feature ? `Adds the ${label} page to your menu` : 'Already installed';
}

export function _zvSetupStep2(): Html {
  const pack = picked();
  if (!pack) return _zvSetupStep1();
  const { busy, sample: isTicked } = _zvSetupState;
  const types = pack.types.map(({ label, icon }) => html`<span class="chip">${_entityIconHtml(icon || 'grid', 14)}${label}</span>`);
  const sample = 'Add a few example records so the pages are not empty while you look around';
  return html`${_zvSetupHead(pack.label, pack.description || pack.tagline)}
    <div class="wiz-chips">${types}</div>
    <p>${verdict(pack)}. <span class="muted">Nothing you already have is overwritten.</span></p>
    ${pack.hasSample && checkbox({ label: sample, checked: isTicked, disabled: busy, more: { id: 'zvSetupSample' } })}
    ${foot(
      button({ label: '← Back', press: call('_zvSetupBack'), disabled: busy }),
      button({
        label: busy ? 'Setting up…' : `Set up ${pack.label}`,
        kind: 'primary',
        disabled: busy,
        press: call('_zvSetupInstall'),
        more: { id: 'zvSetupGo' },
      }),
    )}`;
}

export function _zvSetupStep3(): Html {
  const close = button({ label: 'Start working', kind: 'primary', press: call('_dialogClose', element) });
  return html`${_zvSetupHead(`${picked()?.label} is set up`, _zvSetupState.said)}
    <p>More packs, and all record types, are under Settings → Data.</p>
    ${foot(html``, close)}`;
}

export function _zvSetupRender(): void {
  const body = document.getElementById('zvSetupBody');
  const { step } = _zvSetupState;
  _TOUR_IDX = step - 1;
  if (body) body.innerHTML = (step === 1 ? _zvSetupStep1() : step === 2 ? _zvSetupStep2() : _zvSetupStep3()).text;
}

function show(change: Partial<SetupDialog>): void {
  Object.assign(_zvSetupState, change);
  _zvSetupRender();
}

export function _zvSetupPick(id: string): void {
  show({ pick: id, sample: false, step: 2, failed: false });
}
export function _zvSetupBack(): void {
  if (!_zvSetupState.busy) show({ step: 1, failed: false });
}

/** A failed write leaves the question open: it would come back at the next start without a word. */
export async function _zvSetupSkip(): Promise<void> {
  const saved = await ask(writeConfig, { setupPackSkipped: true });
  if (!saved.ok) return show({ said: saved.error, failed: true });
  document.querySelector<HTMLDialogElement>('#zvSetupOv')?.close();
  void setupChanged();
}

export async function _zvSetupInstall(): Promise<void> {
  const pack = picked();
  if (!pack || _zvSetupState.busy) return;
  const sample = document.querySelector<HTMLInputElement>('#zvSetupSample')?.checked === true;
  show({ busy: true, sample, failed: false });
  const done = await on._packInstall(pack, { sample });
  if (!done.ok) return show({ busy: false, said: done.error, failed: true });
  await ask(writeConfig, { setupPackChosen: pack.id });
  void setupChanged();
  show({ busy: false, step: 3, said: done.text });
}
