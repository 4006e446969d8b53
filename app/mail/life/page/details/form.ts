import { ask, noServer } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { field } from '#core/page/kit.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';

/** What a place is known by, each under the two names by which readers know it. */
export const placeFields = [
  { id: 'placeName', label: 'Name', keys: ['companyName', 'name'], type: 'text' },
  { id: 'placeUrl', label: 'Website', keys: ['companyUrl', 'url'], type: 'text' },
  { id: 'placeAddress', label: 'Address', keys: ['companyAddress', 'address'], type: 'text' },
  { id: 'placePhone', label: 'Phone', keys: ['companyPhone', 'phone'], type: 'tel' },
] as const;

declare module '#core/page/handlers.ts' {
  interface Handlers {
    /** The place whose form is open. */
    _zvPlaceEditId: string;
  }
}
Object.assign(window, { _zvPlaceEditId: '' });

export function placeForm(record: Fields): Html {
  return html`<div class="form">${placeFields.map(({ id, label, keys, type }) => field({ label, over: true, full: type === 'text', type, value: firstText(record, ...keys), more: { id } }))}</div>`;
}

/** Saves what was changed in a place's form, an emptied field too, and shows its page as it is stored then. */
export async function _zvPlaceEditSave(id: string): Promise<void> {
  const writes = placeFields.flatMap(({ id: input, keys }) => {
    const { value = '', defaultValue = '' } = document.querySelector<HTMLInputElement>(`#${input}`) ?? {};
    if (value === defaultValue) return [];
    return keys.map((key) => ({ entityType: 'company' as const, entityId: id, key, value: value.trim() }));
  });
  let failed = '';
  for (const write of writes) {
    const answer = await ask(saveFieldValue, write);
    if (answer.ok) continue;
    failed = answer.error || noServer;
    break;
  }
  // What was typed stays in the form.
  if (failed) return void on.showToast({ kind: 'error', title: 'Save failed', msg: failed });
  on.showToast({ kind: 'success', title: 'Saved' });
  on._zvPlaceEditId = '';
  on._cardEditShrink(['life_details']);
  await on._openEntityPage('company', id);
}
