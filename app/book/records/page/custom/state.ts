import { on } from '#core/page/handlers.ts';
import { shownPanel } from '#core/page/panels.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { TypeDefinition } from '../../shared/type-definition.ts';
import { _builtinEntityDef, _edtDef } from '../types.ts';

export interface OpenRecord {
  type: string;
  id: string;
  record: AnyRecord;
}

/** The types that have a list and a page of their own making. */
const core: ReadonlySet<string> = new Set(['company', 'contact', 'opportunity']);
let listed = '';

/** The record whose page is on screen, of whatever type. */
export function recordOnPage(): OpenRecord | null {
  const page = on._entityDetailState;
  return page && shownPanel() === 'record' && page.scope !== 'room' ? page : null;
}

/** The record of a user-defined type whose page is on screen. */
export function openRecord(): OpenRecord | null {
  const page = recordOnPage();
  return page && !core.has(page.type) ? page : null;
}

/** Notes the type whose list the user opened. */
export function showListOf(type: string): void {
  listed = type;
}

export function listedType(): string {
  return listed;
}

/** The user-defined type whose list or record is on screen. */
export function customType(): string {
  return openRecord()?.type ?? listed;
}

export function customDefinition(): TypeDefinition | null {
  const type = customType();
  return _edtDef(type) ?? _builtinEntityDef(type);
}

/** The record that the open form changes, empty for a new one; undefined while there is no form. */
let edited: string | undefined;

export function editRecord(id: string | undefined): void {
  edited = id;
}

/** The record that the form changes, or would; empty for a new one. */
export function editId(): string {
  return edited ?? openRecord()?.id ?? '';
}

export interface CustomState {
  readonly _customEntityType: string;
  readonly _customEntityDef: TypeDefinition | null;
  readonly _customEntityCurrentRecord: AnyRecord | null;
  readonly _customEntityEditId: string;
}

/** What other features read of the screen by name. */
export function exposeState(): void {
  Object.defineProperties(window, {
    _customEntityType: { get: customType },
    _customEntityDef: { get: customDefinition },
    _customEntityEditId: { get: editId },
    _customEntityCurrentRecord: { get: () => openRecord()?.record ?? null },
  });
}
