import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { row } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { isTableName } from '#core/shared/records.ts';
import { madeIn } from '../../shared/own-life.ts';
import { saveRecord } from '../../shared/record-routes.ts';
import { _edtDef, _edtDefByType, wordFor } from '../types.ts';
import { joinOpen } from './link-to-open.ts';
import { recordOnPage } from './state.ts';

/** The types that the user made; a line of work brings a dozen, most of which the app fills itself. */
const ownTypes = (): string[] => Object.keys(_edtDefByType).filter((type) => _edtDef(type) && !_edtDef(type)?.vertical);

/** Lines that make a record of the typed name and link it to the open one; people, companies and deals have forms of their own. */
export function newLinkedRows(name: string, types: readonly string[] = ownTypes()): Html {
  const line = (type: string): Html =>
    row({
      title: `+ New ${wordFor(type, 1)}: ${name}`,
      press: call('_ceNewLinked', element, type, name),
      more: { class: 'li can-press new' },
    });
  return html`${types.filter(_edtDef).map(line)}`;
}

/** Makes a record, or takes the one that is on file already, and links it to the record whose page is open. */
export async function _ceNewLinked(pressed: HTMLButtonElement, type: string, name: string): Promise<void> {
  const open = recordOnPage();
  if (!open || !isTableName(type)) return;
  pressed.disabled = true;
  const answer = await ask(saveRecord, { type, record: { name, ...madeIn(on._zvUiMode(), type) } });
  pressed.disabled = false;
  const id = answer.ok ? answer.id : 'dupe' in answer ? answer.dupe.id : '';
  if (!id) return void showToast({ kind: 'error', title: 'Could not save it', msg: answer.ok ? undefined : answer.error });
  if (!(await joinOpen(id, 'link', open))) return void showToast({ kind: 'error', title: 'Link failed' });
  pressed.closest<HTMLElement>('[popover]')?.hidePopover();
  showToast({ kind: 'success', title: `Linked to ${name}`, actionLabel: 'Open', onclickJs: call('_openEntityPage', type, id) });
  await on._customEntityLoadRelated();
}
