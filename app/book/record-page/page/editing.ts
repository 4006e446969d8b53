import { changedFields } from '#core/page/changed-fields.ts';
import { SECTION_REGISTRY, type Section } from '#core/page/sections.ts';
import { isPages } from '../shared/layout.ts';
import { showSection } from './draw/show-card.ts';
import { openRecord, type PageState } from './page-state.ts';
import { forgetUnsaved, keepUnsaved } from './unsaved.ts';

/** A form of the record's fields, the list of those that the cards of its type show, or the choice of what this record hides. */
export type FormKind = 'fields' | 'choice' | 'hide';

/** The sections whose cards show a form. */
const editing = new Map<string, FormKind>();

/** A card that becomes a form grows with it: nothing in it is cut off. */
export function _cardEditExpand(types: readonly string[], kind: FormKind = 'fields'): void {
  for (const type of types) editing.set(type, kind);
}

export function _cardEditShrink(types: readonly string[]): void {
  for (const type of types) editing.delete(type);
  if (types.some(isDetails)) forgetUnsaved();
}

/** Which form a card shows; undefined while it is read. */
export function _cardEditing(type: string): FormKind | undefined {
  return editing.get(type);
}

const isDetails = (type: string): boolean => type.endsWith('_details');

/** Whether the record's own fields are being edited. */
export function isEditing(): boolean {
  return [...editing.keys()].some(isDetails);
}

/** Another record was opened: its cards begin as they are read. */
export function endEditing(): void {
  if (isEditing()) keepUnsaved();
  editing.clear();
}

function detailsOf({ layout = [] }: Pick<PageState, 'layout'>): Section | undefined {
  const shown = layout.filter((entry) => !isPages(entry) && entry.enabled === true);
  return shown
    .filter(({ type }) => isDetails(type))
    .map(({ type }) => SECTION_REGISTRY[type])
    .find((section) => section?.editFields);
}

export function canEdit(state: PageState): boolean {
  return detailsOf(state) !== undefined;
}

/** Puts the caret where typing begins. */
export function focusForm(): void {
  document.querySelector<HTMLInputElement>('.card.editing .form :is(input, select, textarea)')?.focus();
}

/**
 * Opens or leaves the form of the record's details card. Whoever is on another of its pages, or on a view of it that is
 * shared, is led to the card first.
 */
export async function _edEditFields(): Promise<void> {
  const state = openRecord();
  const details = state && detailsOf(state);
  if (!details) return;
  const card = (state.mountEl ?? document).querySelector(`.card[data-edkey="${details.type}"]`);
  const isHidden = card?.checkVisibility() === false;
  if (isHidden) showSection(details.type);
  if (!isHidden || !_cardEditing(details.type)) await details.editFields?.();
  focusForm();
}

/** Enter saves a card's form from any of its lines; Escape leaves one in which nothing was changed. */
export function _cardEditKey(press: KeyboardEvent): void {
  const line = press.target;
  if (!(line instanceof HTMLInputElement)) return;
  if (press.key === 'Enter') _cardEditSave(line);
  else if (press.key === 'Escape' && !changedFields(press.currentTarget as Element).size) _cardEditCancel(line);
  else return;
  press.preventDefault();
}

function sectionAround(pressed: Element): Section | undefined {
  return SECTION_REGISTRY[pressed.closest<HTMLElement>('.card[data-edkey]')?.dataset['edkey'] ?? ''];
}

/** Leaves the form around a button; what was typed in it is given up. */
export function _cardEditCancel(pressed: Element): unknown {
  return sectionAround(pressed)?.editFields?.();
}

export function _cardEditSave(pressed: Element): unknown {
  return sectionAround(pressed)?.saveFields?.();
}

/** Says beside Save how it goes; a failure stands in red until the next try. */
export function _cardEditSay(type: string, text: string, failed = false): void {
  const line = document.querySelector<HTMLElement>(`.card[data-edkey="${CSS.escape(type)}"] > header [role=status]`);
  if (!line) return;
  line.textContent = text;
  line.title = text;
  line.className = failed ? 'late sm' : 'muted cut sm';
}
