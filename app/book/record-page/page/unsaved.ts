import { changedFields } from '#core/page/changed-fields.ts';
import { call, on } from '#core/page/handlers.ts';
import { asksBeforeLeaving } from '#core/page/leaving.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { PageState } from './page-state.ts';

/** What was typed in the form of a record's fields when the user went elsewhere, by record. */
const unsaved = new Map<string, Map<string, string>>();
const notice = 'unsavedFields';

const keyOf = ({ type, id }: PageState): string => `${type}/${id}`;
const formOf = ({ mountEl }: PageState): Element | null | undefined => mountEl?.querySelector('.card.editing[data-edkey$=_details] .form');

asksBeforeLeaving(() => {
  const form = on._entityDetailState && formOf(on._entityDetailState);
  return unsaved.size > 0 || (form ? changedFields(form).size > 0 : false);
});

/** Keeps what is typed in the open record's form until the record is opened again, and says so once. */
export function keepUnsaved(): void {
  const state = on._entityDetailState;
  const form = state && formOf(state);
  const typed = form && changedFields(form);
  if (!state || !typed?.size) return;
  const isTold = unsaved.has(keyOf(state));
  unsaved.set(keyOf(state), typed);
  if (isTold) return;
  showToast({
    id: notice,
    kind: 'warning',
    title: `Your changes to ${displayName(state.type, state.record) || 'this record'} are not saved yet`,
    msg: 'They wait in its form.',
    duration: 9000,
    actionLabel: 'Back to it',
    onclickJs: call('_openEntityPage', state.type, state.id),
  });
}

/** The form was saved or given up. */
export function forgetUnsaved(): void {
  if (on._entityDetailState) unsaved.delete(keyOf(on._entityDetailState));
}

/** Opens the form of the record that was just drawn, if it was left with something typed, and puts that back. */
export async function resumeUnsaved(): Promise<void> {
  const state = on._entityDetailState;
  const typed = state && unsaved.get(keyOf(state));
  if (!state || !typed) return;
  await on._edEditFields();
  const form = on._entityDetailState?.id === state.id && formOf(state);
  if (!form) return;
  const added = [...typed.keys()].map((name) => Number(/^new(?:Name|Value)(\d+)$/.exec(name)?.[1] ?? 0));
  for (let rows = Math.max(...added); rows > 0; rows -= 1) on._edtAddFieldRow();
  for (const [name, text] of typed) {
    const control = form.querySelector<HTMLInputElement>(`[name="${CSS.escape(name)}"]`);
    if (control) control.value = text;
  }
  forgetUnsaved();
  dismissToast(notice);
}
