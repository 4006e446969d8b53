import { ask } from '#core/page/ask.ts';
import { on, wrap } from '#core/page/handlers.ts';
import { CUSTOM_LISTS, type ColumnRegistry, type ListKey } from '../../shared/column-registry.ts';
import { customColumns, saveCustomColumns } from '../../shared/column-routes.ts';

export type FieldType = keyof typeof CUSTOM_LISTS;
export { CUSTOM_LISTS as _fmKeyMap };
type ByType = { [Type in FieldType]?: string[] } & { [type: string]: string[] | undefined };

/** The fields that users added to the built-in types; while they are edited, as the editor shows them. */
export const _fmFields: ByType = {};
/** Those that were removed again and can be restored. */
export const _fmDeleted: ByType = {};
/** What is known of single fields beyond their names, by the type, a colon and the field. */
export let fieldDefinitions: ColumnRegistry['fieldDefs'] = {};
/** The fields that no contact's card shows, whichever type they were removed from, but for those that contacts still have. */
export const _hiddenMetaFields: Set<string> = new Set();
/** The fields that users added to contacts; undefined until they are known. */
export let _globalCustomColumns: string[] | undefined;

export const FM_TYPES: readonly FieldType[] = Object.keys(CUSTOM_LISTS) as FieldType[];
/** Names by which the app finds its records: never listed, and nobody can add one. */
export const FM_PROTECTED: ReadonlySet<string> = new Set([
  'id',
  'cardId',
  'contactId',
  'companyId',
  'opportunityId',
  'oppId',
  'leadId',
  'productId',
]);

export function isProtected(field: string): boolean {
  return FM_PROTECTED.has(field) || [...FM_PROTECTED].some((name) => name.toLowerCase() === field.toLowerCase());
}

export function takeRegistered(): void {
  _globalCustomColumns = [...(_fmFields.contact ?? [])];
  _hiddenMetaFields.clear();
  for (const type of FM_TYPES)
    for (const field of _fmDeleted[type] ?? []) if (!_globalCustomColumns.includes(field)) _hiddenMetaFields.add(field);
}

type Lists = { [Type in FieldType]?: [added: string[], removed: string[]] };
/** Both lists of each type as they were read. */
let asRead: Lists | undefined;

function listsNow(): Lists {
  return Object.fromEntries(FM_TYPES.map((type) => [type, [[...(_fmFields[type] ?? [])], [...(_fmDeleted[type] ?? [])]]]));
}

/** Whether fields were added or removed here that are not saved yet. */
export function hasUnsaved(): boolean {
  return asRead !== undefined && JSON.stringify(asRead) !== JSON.stringify(listsNow());
}

/** What was changed here, on top of the lists as they stand now: an import or another window may have added and removed fields meanwhile. */
export function withNews(now: { [Key in ListKey]: string[] }): { [Key in ListKey]?: string[] } {
  const lists: { [Key in ListKey]?: string[] } = {};
  for (const type of FM_TYPES) {
    const { added, removed } = CUSTOM_LISTS[type];
    const [own, gone] = [_fmFields[type] ?? [], _fmDeleted[type] ?? []];
    const [wasOwn, wasGone] = asRead?.[type] ?? [[], []];
    const isChanged = (field: string): boolean =>
      own.includes(field) !== wasOwn.includes(field) || gone.includes(field) !== wasGone.includes(field);
    const rest = (stored: string[]): string[] => stored.filter((field) => !isChanged(field) && !isProtected(field));
    lists[added] = [...rest(now[added]), ...own.filter(isChanged)];
    lists[removed] = [...rest(now[removed]), ...gone.filter(isChanged)];
  }
  return lists;
}

function take(lists: { [Key in ListKey]?: string[] }): void {
  for (const type of FM_TYPES) {
    const { added, removed } = CUSTOM_LISTS[type];
    _fmFields[type] = (lists[added] ?? []).filter((field) => !isProtected(field));
    _fmDeleted[type] = (lists[removed] ?? []).filter((field) => !isProtected(field));
  }
}

/** All that is known of the fields of each type, to tell for which there is news. */
function known(): Map<string, string> {
  const definitions = Object.groupBy(Object.entries(fieldDefinitions), ([key]) => key.slice(0, key.indexOf(':')));
  const types = new Set([...FM_TYPES, ...Object.keys(definitions)]);
  return new Map(
    [...types].map((type) => [type, JSON.stringify([_fmFields[type] ?? [], _fmDeleted[type] ?? [], definitions[type] ?? []])]),
  );
}

/** Hears the record types of whose fields more is known by now. What was drawn without wraps it, to be drawn again. */
export function _fmNews(_types: ReadonlySet<string>): void {}

/** Reads the lists anew; gives why when that fails, and leaves them as they were. What is not saved yet stays on top of them. */
export async function readRegistered(): Promise<string> {
  const answer = await ask(customColumns, {});
  if (!answer.ok) return answer.error;
  const before = known();
  fieldDefinitions = answer.fieldDefs ?? {};
  const own = hasUnsaved() ? withNews(answer) : undefined;
  take(answer);
  asRead = listsNow();
  takeRegistered();
  if (own) take(own);
  const news = new Set([...known()].flatMap(([type, now]) => (now === before.get(type) ? [] : type)));
  if (news.size) on._fmNews(news);
  return '';
}

/** Adds one field to all records of a built-in type, also one that was removed before; gives why that fails. */
export async function _fmRegister(type: FieldType, field: string): Promise<string> {
  const { added, removed } = CUSTOM_LISTS[type];
  const now = await ask(customColumns, {});
  if (!now.ok) return now.error;
  const lists = { [added]: [...new Set([...now[added], field])], [removed]: now[removed].filter((one) => one !== field) };
  const answer = await ask(saveCustomColumns, { replace: true, ...lists });
  return answer.ok ? readRegistered() : answer.error;
}

/** Reads the fields of contacts that users added. */
export async function loadGlobalCustomColumns(): Promise<void> {
  const answer = await ask(customColumns, {});
  _globalCustomColumns = answer.ok ? answer.columns : [];
}

/** What is being edited on the screen is not read over. */
function isEdited(): boolean {
  return document.querySelector('.panel.active #fmBuiltIn') !== null;
}

wrap('_zvDataApply', 'registered fields', (before) => (changed) => {
  before(changed);
  if ((changed.has('entity_def') || changed.has('*')) && !isEdited()) void readRegistered();
});
