import { on } from '#core/page/handlers.ts';
import { SECTION_REGISTRY, type Section } from '#core/page/sections.ts';
import { isPages } from '../shared/layout.ts';
import type { PageState } from './page-state.ts';

/** The sections whose cards show a form. */
const editing = new Set<string>();

/** A card that becomes a form grows with it: nothing in it is cut off. */
export function _cardEditExpand(types: readonly string[]): void {
  for (const type of types) editing.add(type);
}

export function _cardEditShrink(types: readonly string[]): void {
  for (const type of types) editing.delete(type);
}

export function isEditing(type?: string): boolean {
  return type === undefined ? editing.size > 0 : editing.has(type);
}

/** Another record was opened: its cards begin as they are read. */
export function endEditing(): void {
  editing.clear();
}

function detailsOf({ layout = [] }: Pick<PageState, 'layout'>): Section | undefined {
  const shown = layout.filter((entry) => !isPages(entry) && entry.enabled === true);
  return shown.map(({ type }) => SECTION_REGISTRY[type]).find((section) => section?.editFields);
}

export function canEdit(state: PageState): boolean {
  return detailsOf(state) !== undefined;
}

/** Opens or leaves the form of the record's details card. */
export function _edEditFields(): void {
  const state = on._entityDetailState;
  if (state) detailsOf(state)?.editFields?.();
}
