import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { call } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { changedList } from '#core/shared/changed-list.ts';
import { isTableName } from '#core/shared/records.ts';
import { newNameOf, type NewNames, renamedFields, withNewKeys } from '../../shared/new-names.ts';
import { _ceSlug } from '../../shared/slug.ts';
import { saveType, typeList, type TypeRequest } from '../../shared/type-routes.ts';
import { _entitySort, _persistEntitySort } from '../grid/state.ts';
import { filtersOf, replaceFilters } from '../lists/list-filters.ts';
import { drawAgain } from '../lists/list.ts';
import { _etEditing, _etShown, find, typedType } from './editor.ts';
import { _etRenderList } from './list.ts';
import { _loadCustomEntityNav, whereNewTypeIs } from './nav.ts';

function refuse(why: string): void {
  const line = find<HTMLElement>('etError');
  if (!line) return;
  Object.assign(line, { textContent: why, hidden: !why });
  if (why) line.scrollIntoView({ block: 'nearest' });
}

/** What was changed in the editor. Fields that an import or another window added since it was opened stay. */
async function changesOf(type: string): Promise<TypeRequest> {
  const now = typedType(type);
  if (!_etEditing) return now;
  const changed = changedSince(_etShown, now);
  const answer = changed.fields || changed.fieldTypes ? await ask(typeList, {}) : undefined;
  const stored = answer?.ok ? answer.types[type] : undefined;
  const { fields = [], fieldTypes = {} } = _etShown ?? {};
  return {
    ...changed,
    ...(stored?.fields && changed.fields && { fields: changedList(stored.fields, fields, changed.fields) }),
    ...(stored?.fieldTypes &&
      changed.fieldTypes && {
        fieldTypes: Object.fromEntries(
          changedList(Object.entries(stored.fieldTypes), Object.entries(fieldTypes), Object.entries(changed.fieldTypes)),
        ),
      }),
    type,
    edit: true,
  };
}

/**
 * Of the fields that have another name in their place: those that the user means by it, and doesn't want to lose. Where one
 * was removed beside one that was renamed, the name may be meant for either.
 */
async function newNamesOf(type: string): Promise<NewNames> {
  const names: { [from: string]: string } = {};
  const now = typedType(type).fields ?? [];
  let before = _etEditing ? (_etShown?.fields ?? []) : [];
  for (;;) {
    const [from, to] = Object.entries(renamedFields(before, now)).find(([field]) => !Object.hasOwn(names, field)) ?? [];
    if (!from || !to) return names;
    const lines = [`What the records hold under “${from}” then stands under “${to}”.`, 'As a new field it begins empty.'];
    if (await showConfirm(`Is “${to}” the new name of “${from}”?`, lines, 'Rename it', 'It’s a new field')) names[from] = to;
    else before = before.filter((field) => field !== from);
  }
}

/** The type's list goes on with its filters and its order. */
function followInList(type: string, names: NewNames): void {
  replaceFilters(type, withNewKeys(names, filtersOf(type)));
  const sort = _entitySort[type];
  if (sort) {
    _entitySort[type] = { ...sort, field: newNameOf(names, sort.field) };
    _persistEntitySort(type);
  }
}

/** Stores what was changed in the editor; it stays open when that fails. */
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
  const renamed = await newNamesOf(type);
  const answer = await ask(saveType, { ...(await changesOf(type)), ...(Object.keys(renamed).length && { renamed }) });
  if (save) save.disabled = false;
  if (!answer.ok) return refuse(answer.error);
  find<HTMLDialogElement>('entityTypeModal')?.close();
  const title = `${isNew ? 'Created' : 'Saved'} “${answer.typeDef.label}”`;
  showToast({
    kind: 'success',
    title,
    ...(isNew && { msg: whereNewTypeIs(answer.typeDef.label ?? type), actionLabel: 'Open →', onclickJs: call('goCustomEntity', type) }),
  });
  if (Object.keys(renamed).length) followInList(type, renamed);
  await Promise.all([_etRenderList(), _loadCustomEntityNav()]);
  // By now its new names are known to the list.
  if (!isNew) await drawAgain(type);
}
