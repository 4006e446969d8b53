import { agree } from '#core/page/agree.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showToast } from '#core/page/toast.ts';
import { removeType } from '../../shared/type-routes.ts';
import { _etRenderList } from './list.ts';
import { _loadCustomEntityNav } from './nav.ts';

/** Removes a type with all of its records, after asking. */
export async function _etDelete(type: string): Promise<void> {
  const question = `Delete entity type "${type}"?\nThis permanently removes the type AND all of its records. This cannot be undone.`;
  if (!(await agree(question, 'Delete'))) return;
  const answer = await ask(removeType, { type });
  if (!answer.ok) return void showToast({ kind: 'error', title: `Could not delete "${type}"`, msg: answer.error });
  document.querySelector(`#uploadTypes [data-entity="${CSS.escape(type)}"]`)?.remove();
  if (shownPanel() === `custom:${type}`) await on.goPanel('summary');
  await _loadCustomEntityNav();
  await _etRenderList();
  const { recordsDeleted: gone } = answer;
  showToast({ kind: 'success', title: `Deleted "${type}"${gone > 0 ? ` + ${gone} record${gone > 1 ? 's' : ''}` : ''}` });
}
