import { ask } from '#core/page/ask.ts';
import { handOver } from '#core/page/download.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { chip } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { spelled } from '#core/shared/spelled.ts';
import { exportPack, installPackFile, type LeftOut } from '#packs/registry/shared/pack.ts';
import { typeList } from '../../shared/type-routes.ts';
import { _etRenderList } from './list.ts';
import { _loadCustomEntityNav } from './nav.ts';

/** The types to export; null for all, until the user chooses. */
export let _VP_PICK: Set<string> | null = null;

function find(id: string): HTMLInputElement | null {
  return document.getElementById(id) as HTMLInputElement | null;
}

/** What the types are called. */
const labels = new Map<string, string>();

function typeChip(type: string): Html {
  const on = _VP_PICK?.has(type) ?? true;
  return chip({
    label: `${on ? '✓ ' : ''}${labels.get(type) ?? type}`,
    on,
    press: call('_vpTogglePick', element),
    more: { 'data-type': type, title: 'Click to include or leave out' },
  });
}

/** Draws the packs that the app brings, and the types that can go into one of the user's own. */
export async function _vpAuthorFill(): Promise<void> {
  const place = find('vpTypes');
  if (!place) return;
  const answer = await ask(typeList, {});
  const definitions = answer.ok ? answer.types : {};
  for (const [type, { label }] of Object.entries(definitions)) if (label) labels.set(type, label);
  const types = Object.keys(definitions);
  const none = 'No custom entity types yet — install a pack above, or make one in Entity types.';
  place.innerHTML = html`${types.length ? types.map(typeChip) : html`<p class="hint">${none}</p>`}`.text;
  await on._vpRender?.();
}

export function _vpTogglePick(pressed: HTMLElement): void {
  const chips = [...(pressed.parentElement?.querySelectorAll<HTMLElement>('[data-type]') ?? [])];
  const type = pressed.dataset['type'] ?? '';
  _VP_PICK ??= new Set(chips.map((one) => one.dataset['type'] ?? ''));
  if (!_VP_PICK.delete(type)) _VP_PICK.add(type);
  for (const one of chips) one.outerHTML = typeChip(one.dataset['type'] ?? '').text;
  find('vpTypes')
    ?.querySelector<HTMLElement>(`[data-type="${CSS.escape(type)}"]`)
    ?.focus();
}

/** The id of a pack by that name. */
export function packId(label: string): string {
  return (
    spelled(label)
      .replace(/[^a-z0-9_]/g, '_')
      .replace(/^[^a-z]+/, '')
      .slice(0, 40) || 'my_pack'
  );
}

function leftOut(dropped: readonly LeftOut[]): string {
  return dropped.map(({ type, why }) => `${type} — ${why}`).join('; ');
}

export async function _vpExport(): Promise<void> {
  if (_VP_PICK?.size === 0) return void showToast({ kind: 'warning', title: 'Choose what goes into the pack' });
  const label = find('vpLabel')?.value.trim() || 'My pack';
  const id = packId(label);
  const answer = await ask(exportPack, {
    id,
    label,
    tagline: find('vpTagline')?.value.trim() ?? '',
    ...(_VP_PICK && { types: [..._VP_PICK].join(',') }),
  });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not export', msg: answer.error || 'unknown error' });
  const { pack, dropped } = answer;
  const file = `${id}.pack.json`;
  handOver(file, new Blob([JSON.stringify(pack, null, 2)], { type: 'application/json' }));
  const count = pack.types?.length ?? 0;
  const msg = dropped.length ? `${dropped.length} item(s) left out: ${leftOut(dropped)}` : file;
  showToast({ kind: 'success', title: `Exported ${counted(count, 'entity type')}`, msg });
}

async function readJson(file: File): Promise<unknown> {
  try {
    return JSON.parse(await file.text());
  } catch {
    return undefined;
  }
}

/** Adds to this install what a pack brings; nothing that is there changes or goes. */
export async function _vpImportFile(input: HTMLInputElement): Promise<void> {
  const [file] = input.files ?? [];
  if (!file) return;
  const pack = await readJson(file);
  input.value = '';
  if (pack === undefined) return void showToast({ kind: 'error', title: 'Not a pack file', msg: 'That file is not valid JSON.' });
  const answer = await ask(installPackFile, { pack });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not install', msg: answer.error || 'unknown error' });
  const { created, extended, dropped } = answer;
  const added = created.length ? `${counted(created.length, 'type')} added` : 'nothing new';
  const also = extended.length ? `, ${extended.length} extended` : '';
  const without = dropped.length ? ` · ${dropped.length} left out: ${leftOut(dropped)}` : '';
  showToast({ kind: 'success', title: `Installed ${answer.label || answer.pack}`, msg: `${added}${also}${without}` });
  _VP_PICK = null;
  await Promise.all([_etRenderList(), _vpAuthorFill(), _loadCustomEntityNav()]);
}
