import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { isTableName, type TableName } from '#core/shared/records.ts';
import { _ceSlug } from '../../shared/slug.ts';
import type { Capability } from '../../shared/type-definition.ts';
import { saveType, type TypeRequest } from '../../shared/type-routes.ts';
import { _etAiRelatedCards, _etEditing, find } from './editor.ts';
import { fieldsIn, readKinds } from './field-kinds.ts';
import { _etRenderList } from './list.ts';
import { _loadCustomEntityNav } from './nav.ts';

function ticked(name: string): string[] {
  return [...document.querySelectorAll<HTMLInputElement>(`[name=${name}]:checked`)].map(({ value }) => value);
}

/** What the user typed, else what the editor offered for it. */
function said(id: string): string {
  const control = find(id);
  return control?.value.trim() || (find('etLabel')?.value.trim() && control?.placeholder) || '';
}

function typed(type: TableName): TypeRequest {
  const kinds = find<HTMLElement>('etKinds');
  return {
    type,
    label: find('etLabel')?.value.trim() || type,
    labelSingular: said('etLabelSingular'),
    icon: find('etIcon')?.value ?? 'grid',
    description: find('etDesc')?.value.trim() ?? '',
    fields: fieldsIn(find('etFields')?.value ?? ''),
    fieldTypes: Object.fromEntries(Object.entries(kinds ? readKinds(kinds) : {}).filter(([, kind]) => kind)),
    capabilities: ticked('etCapability') as Capability[],
    ...(_etAiRelatedCards && { relatedCards: _etAiRelatedCards }),
    ...(_etEditing ? { edit: true } : { ccCards: ticked('etCcCard') }),
  };
}

function refuse(why: string): void {
  const line = find<HTMLElement>('etError');
  if (!line) return;
  Object.assign(line, { textContent: why, hidden: !why });
  if (why) line.scrollIntoView({ block: 'nearest' });
}

/** Stores what the editor shows; it stays open when that fails. */
export async function _etSave(): Promise<void> {
  refuse('');
  const key = find('etType')?.value.trim() ?? '';
  const label = find('etLabel')?.value.trim() ?? '';
  if (!key && !label) return refuse('Give the type a name.');
  const type = key || _ceSlug(label);
  if (!isTableName(type)) return refuse('The key begins with a small letter, and has small letters, digits and underscores only.');
  const isNew = !_etEditing;
  const save = find<HTMLButtonElement>('etSaveBtn');
  if (save) save.disabled = true;
  const answer = await ask(saveType, typed(type));
  if (save) save.disabled = false;
  if (!answer.ok) return refuse(answer.error);
  find<HTMLDialogElement>('entityTypeModal')?.close();
  const title = `${isNew ? 'Created' : 'Saved'} “${answer.typeDef.label}”`;
  showToast({
    kind: 'success',
    title,
    ...(isNew && { msg: 'Added to your sidebar.', actionLabel: 'Open →', onclickJs: call('goCustomEntity', type) }),
  });
  await Promise.all([_etRenderList(), _loadCustomEntityNav()]);
}
