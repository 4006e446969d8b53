import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { _entityIconHtml } from '#core/page/icons/stored.ts';
import { button, checkbox, empty, openDialog, row, partHead, tryAgain } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import { installPack, packList, type InstallRequest, type PackInstalled, type PackRow } from '../shared/pack.ts';
import type { NavItem } from '#frame/navigation/shared/nav-item.ts';
import { readPackWords } from './words.ts';

let shown: PackRow[] = [];

/** What the pack would still bring here. */
function toAdd({ plan: { add, extend } }: PackRow): string {
  const news = [add.length && counted(add.length, 'new type'), extend.length && `${extend.length} to extend`];
  return news.filter(Boolean).join(', ');
}

/** Of a pack that is not here as a whole, what there is of it, or else what it is for. */
function introduced({ tagline, types, inUse, plan: { add } }: PackRow): string {
  const here = types.length - add.length;
  return inUse && here > 0 ? `${here} of ${counted(types.length, 'type')} on this install` : tagline;
}

function packRow(pack: PackRow): Html {
  const { id, label, icon, installed } = pack;
  const more = installed ? toAdd(pack) : '';
  return row({
    mark: _entityIconHtml(icon, 18),
    title: label,
    detail: html`<span class="cut">${installed ? ['On', more].filter(Boolean).join(' · ') : introduced(pack)}</span>`,
    actions: button({ label: installed ? (more ? 'Update' : 'Details') : 'Install', small: true, press: call('_vpOpen', id) }),
  });
}

/** Draws the industry packs into their place among the record types. */
export async function _vpRender(): Promise<void> {
  const place = document.getElementById('verticalPacks');
  if (!place) return;
  const answer = await ask(packList, {});
  if (answer.ok) shown = answer.packs;
  const content = answer.ok
    ? answer.packs.map(packRow)
    : empty({ text: html`Error: ${answer.error}`, action: tryAgain(call('_vpRender')), alert: true });
  rewrite(place, html`${partHead({ title: 'Industry packs' })}${content}`);
}

/** Whether a type that the user made is called the same, so that their menu would name both. */
function hasTwin(label: string): boolean {
  return Object.values(on._edtDefByType).some((own) => own?.label?.trim().toLowerCase() === label.toLowerCase());
}

function typeChoice({ plan }: PackRow, { type, label, description }: PackRow['types'][number]): Html {
  const isNew = plan.add.includes(type);
  const about = hasTwin(label) ? 'A second type of this name, beside yours' : description;
  return html`<div class="pack-type">
    ${checkbox({ label, checked: true, disabled: !isNew, name: 'type', value: type })}
    <span class="muted">${isNew ? about : 'on this computer already'}</span>
  </div>`;
}

const toLeave =
  'Done with this work? Hide its pages in the menu, by a right-click on each: its records are kept, and “Install again” brings the pages back. Deleting its types deletes their records too.';

/** What can be done with a pack: one that is only a page leads there once it is on. */
function packAction(pack: PackRow): Html {
  const { id, installed, feature } = pack;
  if (installed && feature)
    return button({ label: 'Open it', kind: 'primary', press: call('_packPageOpen', feature), more: { type: 'submit' } });
  const label = installed && !toAdd(pack) ? 'Install again' : 'Install';
  return button({ label, kind: 'primary', press: call('_vpInstall', id, element) });
}

/** Shows what a pack brings, and installs what is ticked. */
export async function _vpOpen(id: string): Promise<void> {
  const answer = await ask(packList, {});
  if (answer.ok) shown = answer.packs;
  const pack = shown.find((one) => one.id === id);
  if (!pack) return void showToast({ kind: 'error', title: 'This pack can’t be shown', msg: answer.ok ? '' : answer.error });
  const { label, description, types, bundled, hasSample, inUse } = pack;
  const brings = bundled.filter(({ why }) => why);
  const dialog = openDialog({
    title: label,
    width: 560,
    body: html`<p>${description}</p>
      ${types.map((type) => typeChoice(pack, type))}
      ${brings.map(({ label: also, why }) => html`<p class="hint">With it: ${also}. ${why}</p>`)}
      ${hasSample && checkbox({ label: 'Add a worked example, to look around in', name: 'sample' })}
      ${inUse && html`<p class="hint">${toLeave}</p>`}`,
    actions: [button({ label: 'Close', more: { type: 'submit' } }), packAction(pack)],
  });
  dialog.dataset['pack'] = id;
}

function told({ feature, installed }: PackRow, { created, extended, seeded = 0 }: PackInstalled, isBack: boolean): string {
  if (feature && !installed) return 'Its page stands in your menus.';
  const parts = [
    isBack && 'Back in your menus',
    created.length && `${counted(created.length, 'type')} added`,
    extended.length && `${extended.length} extended`,
    seeded && counted(seeded, 'example record'),
  ].filter(Boolean);
  return parts.join(', ') || 'Everything was here already.';
}

/** The menu's entries of a line of work that was put away by hiding them all; none where some still show. */
function putAway({ types }: PackRow): NavItem[] {
  const entries = on._navItems.filter(({ id }) => types.some(({ type }) => id === `custom:${type}`));
  return entries.every(({ hidden, hiddenWork }) => hidden || hiddenWork) ? entries : [];
}

async function showAgain(entries: readonly NavItem[]): Promise<void> {
  for (const entry of entries) Object.assign(entry, { hidden: false, hiddenWork: false });
  on.applyNav();
  await on.saveNavItems();
}

/** Installs a pack and lets the page know of what it brought; `text` says what that was. */
export async function _packInstall(
  pack: PackRow,
  choice: Omit<InstallRequest, 'id'>,
): Promise<{ ok: true; label: string; text: string } | Refused> {
  const hidden = putAway(pack);
  const answer = await ask(installPack, { id: pack.id, ...choice });
  if (!answer.ok) return answer;
  if (hidden.length) await showAgain(hidden);
  const presets = await on._etEnablePackPresets(pack.presets);
  await Promise.all([on._etRenderList(), on._vpAuthorFill(), on._loadCustomEntityNav(), readPackWords()]);
  const brought = told(pack, answer, hidden.length > 0);
  const text = presets.length ? `${brought}, and with them ${presets.join(', ')}` : brought;
  return { ok: true, label: answer.label || pack.label, text };
}

export async function _vpInstall(id: string, pressed?: HTMLButtonElement): Promise<void> {
  const dialog = document.querySelector<HTMLDialogElement>(`dialog[data-pack="${CSS.escape(id)}"]`);
  const pack = shown.find((one) => one.id === id);
  if (!dialog || !pack) return;
  const given = new FormData(dialog.querySelector('form')!);
  const chosen = given.getAll('type').map(String);
  // A type that is here already is not among them, and is brought up to date with the others.
  const isAll = pack.plan.add.every((type) => chosen.includes(type));
  const types = [...chosen, ...pack.plan.extend.map(({ type }) => type)];
  if (!isAll && !types.length) return void showToast({ kind: 'warning', title: 'Tick what you want from this pack' });
  const rest = atWork(pressed, 'Installing…');
  const answer = await _packInstall(pack, { sample: given.has('sample'), ...(!isAll && { types }) });
  rest();
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not install', msg: answer.error || 'unknown error' });
  dialog.close();
  showToast({ kind: 'success', title: `Installed ${answer.label}`, msg: answer.text });
}
