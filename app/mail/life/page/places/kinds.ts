/** What kind of place something is: a shop, a clinic, a school, or a kind of the user's own. */
import { spelled } from '#core/shared/spelled.ts';
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html } from '#core/page/html.ts';
import { button, field, openFloat } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { PlaceKind } from '#mail/filing/shared/places.ts';
import { placeKinds, savePlaceKinds, setPlaceKind } from '../../shared/places.ts';

/** Every kind; empty until they were read once. */
export let _placeKindList: PlaceKind[] = [];

export async function loadKinds(): Promise<PlaceKind[]> {
  if (!_placeKindList.length) {
    const answer = await ask(placeKinds, {});
    if (answer.ok) _placeKindList = answer.kinds;
  }
  return _placeKindList;
}

let picker: HTMLElement | undefined;
const close = (): void => picker?.hidePopover();

export async function _placeKindPick(companyId: string, current: string, anchor: Element): Promise<void> {
  close();
  const kinds = (await loadKinds()).filter(({ key, hidden }) => !hidden || key === current);
  const rows = kinds.map(({ key, label }) => {
    const own = {
      type: 'button',
      role: 'menuitemradio',
      'aria-checked': String(key === current),
      onclick: call('_placeKindSet', companyId, key),
    };
    return html`<button${attributes({ ...own, class: key === current ? 'life-kind-on' : '' })}>${label}</button>`;
  });
  const add = html`<button${attributes({ id: 'placeKindNew', type: 'button', role: 'menuitem', onclick: call('_placeKindNewRow', companyId) })}>+ New category…</button>`;
  picker = openFloat(anchor, { label: 'Category', look: 'menu', content: html`${rows}<hr />${add}` });
}

export function _placeKindNewRow(companyId: string): void {
  const add = document.getElementById('placeKindNew');
  if (!add) return;
  const place = Object.assign(document.createElement('div'), { className: 'row' });
  const create = call('_placeKindCreate', companyId);
  const input = field({ label: 'Category name', bare: true, more: { id: 'placeKindName', placeholder: 'Category name' } });
  place.innerHTML = html`${input}${button({ label: 'Add', small: true, press: create })}`.text;
  add.replaceWith(place);
  const name = place.querySelector('input');
  name?.addEventListener('keydown', (press) => {
    press.stopPropagation();
    if (press.key === 'Enter') void on._placeKindCreate(companyId);
  });
  name?.focus();
}

export async function _placeKindCreate(companyId: string): Promise<void> {
  const line = document.querySelector<HTMLInputElement>('#placeKindName');
  const label = line?.value.trim() ?? '';
  if (!label) return line?.focus();
  const key = spelled(label)
    .replace(/[^a-z0-9_]/g, '')
    .slice(0, 24);
  if (!key) return void showToast({ kind: 'warning', title: 'Name needs letters or numbers' });
  // The whole list is sent: what was not read would be lost.
  if (!(await loadKinds()).length) {
    return void showToast({ kind: 'error', title: 'Category not added', msg: 'Your categories could not be read. Try again in a moment.' });
  }
  if (!_placeKindList.some((kind) => kind.key === key)) {
    const answer = await ask(savePlaceKinds, { kinds: [..._placeKindList, { key, label }] });
    if (!answer.ok) return void showToast({ kind: 'error', title: 'Category not added', msg: answer.error });
    _placeKindList = answer.kinds;
  }
  await _placeKindSet(companyId, key);
}

export async function _placeKindSet(companyId: string, kind: string): Promise<void> {
  close();
  if (!(await ask(setPlaceKind, { companyId, kind })).ok) return;
  showToast({ kind: 'success', title: 'Category set' });
  await on._placesRenderPage();
}
