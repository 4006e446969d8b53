import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { isDoubleClick } from '#core/page/double-click.ts';
import { call, event } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, checkbox, empty, field, pill, row } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import {
  brandKits,
  largestLogo,
  logoKinds,
  removeBrandKit,
  saveBrandKit as saveKit,
  usualKit,
  type BrandKit,
} from '../../shared/brand-kit.ts';

/** The kit in the form; null for a new one. */
export let _editingBrandKitId: string | null = null;
/** What the form said of that kit when it was opened. */
let shownKit: ReturnType<typeof given> | undefined;

const find = (id: string): HTMLInputElement | null => document.getElementById(id) as HTMLInputElement | null;

export async function openBrandKits(place: HTMLElement): Promise<void> {
  place.innerHTML = card({
    title: 'Brand kits',
    body: html`<p class="hint">A kit dresses what you send out: reports, event pages and emails built from blocks.</p>
      <div id="brandKitList"></div>
      <form onsubmit="${call('_brandKitSubmit', event)}">
        <h3 id="brandKitFormTitle">New Brand Kit</h3>
        ${field({ label: 'Name', more: { id: 'bkName' } })}
        ${field({ label: 'Main color', type: 'color', more: { id: 'bkPrimary' } })}
        ${field({ label: 'Second color', type: 'color', more: { id: 'bkAccent' } })}
        ${field({ label: 'Fonts', more: { id: 'bkFont' } })}
        ${field({ label: 'Footer', more: { id: 'bkFooter' } })}
        ${field({ label: 'Logo', type: 'file', more: { id: 'bkLogo', accept: logoKinds.map((kind) => `image/${kind}`).join() } })}
        ${checkbox({ label: 'Use where a record names none', more: { id: 'bkDefault' } })}
        <div class="acts">${button({ label: 'Save', kind: 'primary', more: { type: 'submit' } })}${button({ label: 'Cancel', press: call('resetBrandKitForm'), more: { id: 'bkCancel' } })}</div>
      </form>`,
  }).text;
  resetBrandKitForm();
  await renderBrandKitList();
}

function kitRow({ id, name = '', logoBase64, primaryColor, accentColor, isDefault }: BrandKit): Html {
  const colour = primaryColor || usualKit.primaryColor;
  return row({
    mark: logoBase64
      ? html`<img src="${logoBase64}" alt="" height="24" />`
      : html`<span class="brand-colour" style="background:${colour}"></span>`,
    title: html`${name} ${isDefault && pill('DEFAULT')}`,
    detail: `${colour} · ${accentColor || usualKit.accentColor}`,
    actions: html`${button({ label: 'Edit', small: true, press: call('editBrandKit', id) })}
      ${button({ label: 'Delete', small: true, kind: 'danger', press: call('deleteBrandKit', id) })}`,
  });
}

async function read(): Promise<BrandKit[] | undefined> {
  const answer = await ask(brandKits, {});
  if (answer.ok) return answer.kits;
  showToast({ kind: 'error', title: 'The brand kits can’t be read', msg: answer.error });
  return undefined;
}

export async function renderBrandKitList(): Promise<void> {
  const kits = await read();
  const place = find('brandKitList');
  if (!place || !kits) return;
  place.innerHTML = html`${kits.length ? kits.map(kitRow) : empty({ text: 'No brand kits yet. Create one below.' })}`.text;
}

function fill(title: string, kit: Partial<BrandKit>): void {
  const said = Object.entries(kit).filter(([, value]) => value);
  const shown = { ...usualKit, ...(Object.fromEntries(said) as Partial<BrandKit>) };
  const titled = document.getElementById('brandKitFormTitle');
  if (titled) titled.textContent = title;
  const values = { bkName: shown.name, bkPrimary: shown.primaryColor, bkAccent: shown.accentColor, bkFont: shown.fontFamily };
  for (const [id, text] of Object.entries({ ...values, bkFooter: shown.footerText, bkLogo: '' })) {
    const input = find(id);
    if (input) input.value = text;
  }
  // Whoever looked into a kit goes back from there to a new one.
  find('bkCancel')?.toggleAttribute('hidden', !_editingBrandKitId);
  const isDefault = find('bkDefault');
  if (isDefault) isDefault.checked = shown.isDefault;
  shownKit = _editingBrandKitId ? given() : undefined;
}

export function resetBrandKitForm(): void {
  _editingBrandKitId = null;
  fill('New Brand Kit', {});
}

export async function editBrandKit(id: string): Promise<void> {
  const kit = (await read())?.find((one) => one.id === id);
  if (!kit) return;
  _editingBrandKitId = id;
  fill(`Edit: ${kit.name}`, kit);
  find('bkName')?.focus();
}

function dataAddress(file: File): Promise<string> {
  const reader = new FileReader();
  return new Promise((done, failed) => {
    reader.addEventListener('load', () => done(String(reader.result)));
    reader.addEventListener('error', () => failed(reader.error ?? new Error('The file can’t be read.')));
    reader.readAsDataURL(file);
  });
}

export function _brandKitSubmit(submit: Event): void {
  submit.preventDefault();
  // The second half of a double click comes to a form that the save has emptied.
  if (text('bkName') || !isDoubleClick()) void saveBrandKit();
}

const text = (id: string): string => find(id)?.value.trim() ?? '';
const given = () => ({
  name: text('bkName') || 'Untitled',
  primaryColor: text('bkPrimary'),
  accentColor: text('bkAccent'),
  fontFamily: text('bkFont'),
  footerText: text('bkFooter'),
  isDefault: find('bkDefault')?.checked === true,
});

export async function saveBrandKit(): Promise<void> {
  const file = find('bkLogo')?.files?.[0];
  if (file && file.size > largestLogo) return void showToast({ kind: 'error', title: 'Save failed: the logo is larger than 1 MB' });
  const kit = {
    ...(_editingBrandKitId && { id: _editingBrandKitId }),
    ...changedSince(shownKit, given()),
    ...(file && { logoBase64: await dataAddress(file) }),
  };
  const answer = await ask(saveKit, { kit });
  if (!answer.ok) return void showToast({ kind: 'error', title: `Save failed: ${answer.error || 'unknown'}` });
  resetBrandKitForm();
  await renderBrandKitList();
}

export async function deleteBrandKit(id: string): Promise<void> {
  const sure = await showConfirm('Delete this brand kit?', ['What wears it takes the default kit, or the app’s own colors.'], 'Delete');
  if (!sure) return;
  const answer = await ask(removeBrandKit, { id });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'The kit was not deleted', msg: answer.error });
  if (_editingBrandKitId === id) resetBrandKitForm();
  await renderBrandKitList();
}
