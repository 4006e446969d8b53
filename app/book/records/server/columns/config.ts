import type { App } from '#core/server/app.ts';
import { fieldsOf, holdsIds, isProtected, labelOf, SHOWN_AT_FIRST, type Column, type ColumnConfig } from '../../shared/columns.ts';
import { underNewName, type NewNames } from '../../shared/new-names.ts';
import { otherName } from '../../shared/type-definition.ts';
import { columns as columnsService, customTypes } from '../door.ts';
import { addedFields } from './available-fields.ts';
import { fieldLabels } from './registry.ts';

const usualWidth = 140;
const shownWithoutList = 6;

/** The columns of a type's grid before anybody changed them. */
export function _defaultColumnConfig(app: App, type: string): ColumnConfig {
  const fields = offeredFields(app, type);
  const shown = new Set(fieldsOf(SHOWN_AT_FIRST, type) ?? fields.slice(0, shownWithoutList).filter(isRead(app, type)));
  const called = fieldLabels(app, type);
  const columns = fields.map((key, order) => columnOf(key, called(key), shown.has(key), order));
  return { id: idOf(type), entityType: type, columns, updatedAt: new Date(app.now()).toISOString() };
}

/** What stands under two names is one column. */
function offeredFields(app: App, type: string): string[] {
  const fields = app.use(columnsService).getEntityAvailableFields(type);
  const shownAlready = new Set(fields.map((field) => otherName(type, field)));
  return fields.filter((field) => !shownAlready.has(field));
}

/** Neither what the type hides nor the ids by which its records name others, unless it declares such a field. */
function isRead(app: App, type: string): (field: string) => boolean {
  const { fields = [], hiddenFields = [] } = app.use(customTypes).all().get(type) ?? {};
  return (field) => !hiddenFields.includes(field) && (fields.includes(field) || !holdsIds(field));
}

/**
 * The columns of a type's grid as the user left them. Fields that came since stand at the end, hidden; those that the
 * user added are shown until a configuration is saved that knew them.
 */
export function loadEntityColumnConfig(app: App, type: string): ColumnConfig {
  const stored = app.store.get('entity_def', idOf(type)) as ColumnConfig | null;
  if (stored?.colSchemaV !== 2 || !Array.isArray(stored.columns)) return _defaultColumnConfig(app, type);
  const shown = new Set(stored.customColsV === 1 ? [] : addedFields(app, type));
  const known = new Set(stored.columns.map(({ key }) => key));
  // An older version may have offered what the app keeps for itself.
  const offered = stored.columns.filter(({ key }) => !isProtected(key));
  const called = fieldLabels(app, type);
  const columns = offered.map((column) => ({
    ...column,
    visible: column.visible || shown.has(column.key),
    label: column.label === labelOf(column.key) ? called(column.key) : column.label,
  }));
  for (const field of offeredFields(app, type))
    if (!known.has(field)) columns.push(columnOf(field, called(field), shown.has(field), columns.length));
  return { ...stored, columns };
}

/** Takes the place of the type's configuration. */
export async function saveEntityColumnConfig(app: App, type: string, columns: unknown): Promise<ColumnConfig> {
  if (!Array.isArray(columns)) throw new Error('columns must be an array');
  const kept = (columns as (Partial<Column> | null)[]).filter((column) => column?.key && !isProtected(String(column.key)));
  const ordered = kept.map((column, at) => cleaned(column as Partial<Column>, at)).toSorted((a, b) => a.order - b.order);
  const called = fieldLabels(app, type);
  // Who wrote no heading of their own sees the field's next name too.
  const headingOf = ({ key, label }: Column): string => (label === called(key) ? labelOf(key) : label);
  const config: ColumnConfig = {
    id: idOf(type),
    entityType: type,
    columns: ordered.map((column, order) => ({ ...column, label: headingOf(column), order })),
    colSchemaV: 2,
    customColsV: 1,
    updatedAt: new Date(app.now()).toISOString(),
  };
  await app.store.put('entity_def', { ...config });
  return config;
}

/** A column whose field has another name keeps its place, and a label that the user wrote. */
export async function renameColumns({ store }: App, type: string, names: NewNames): Promise<void> {
  const stored = store.get('entity_def', idOf(type)) as ColumnConfig | null;
  if (!Array.isArray(stored?.columns)) return;
  const columns = stored.columns.map((column) => underNewName(names, column));
  await store.put('entity_def', { ...stored, columns });
}

/** Goes back to the columns that the type began with. */
export async function dropEntityColumnConfig({ store }: App, type: string): Promise<void> {
  if (store.get('entity_def', idOf(type))) await store.remove('entity_def', idOf(type));
}

function idOf(type: string): string {
  return `column-config:${type}`;
}

function columnOf(key: string, label: string, visible: boolean, order: number): Column {
  return { key, label, visible, width: key === 'email' || key === 'url' ? 200 : usualWidth, order };
}

function cleaned({ key, label, visible, width, order }: Partial<Column>, at: number): Column {
  return {
    key: String(key),
    label: typeof label === 'string' ? label.slice(0, 80) : labelOf(String(key)),
    visible: Boolean(visible),
    width: typeof width === 'number' && Number.isFinite(width) ? Math.min(800, Math.max(40, Math.round(width))) : usualWidth,
    order: typeof order === 'number' && Number.isFinite(order) ? order : at,
  };
}
