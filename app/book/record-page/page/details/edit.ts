import { on } from '#core/page/handlers.ts';
import { focusForm } from '../editing.ts';

/** The details cards of every other type: `account` is the older of the two. */
const recordCards: readonly string[] = ['account', 'entity_details'];

/** Turns the details card of the open record into a form. A lead that became a contact stays as it was. */
export async function _edtDetailsEdit(): Promise<void> {
  const state = on._entityDetailState;
  if (state?.type === 'lead' && state.record['converted'] === true) {
    return void on.showToast({
      kind: 'error',
      title: 'Converted lead — locked',
      msg: 'This lead was converted. Edit the contact it became (→ Open contact, top of the page).',
    });
  }
  on._edtNewFieldN = 0;
  on._edtHideDirty = null;
  on._cardEditExpand(recordCards);
  await on._entityDetailRefresh();
  on._fillOwnerDatalist();
  focusForm();
}

/** Opens the form, or gives up what was typed in it. */
export async function toggleForm(): Promise<void> {
  if (!on._cardEditing('entity_details')) return _edtDetailsEdit();
  on._cardEditShrink(recordCards);
  await on._entityDetailRefresh();
}
