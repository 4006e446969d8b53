import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty } from '#core/page/kit.ts';
import { shownPanel } from '#core/page/panels.ts';
import { rewrite, wasTouched } from '#core/page/rewrite.ts';
import { isTypedIn } from '../modal.ts';
import { _ddState } from '../state.ts';

export type ColumnId = 'ddCol2' | 'ddCol3' | 'ddCol4' | 'ddCol5';

const isWriting = (): boolean => on._mailCtx?.mountId === 'ddCol5';
const isTyped = (): boolean => document.querySelector('#deepDiveMount .dd-form.editing') !== null;

/** Whether something is being written for the record that shows. */
export const isInHand = (): boolean => isWriting() || isTyped();

/** Marks a form in which something was typed: what is new elsewhere waits until it is saved or given up. */
export function markTyped({ target }: Event): void {
  const form = (target as Element).closest('.dd-form');
  form?.classList.toggle('editing', isTypedIn(form));
  wasTouched(form?.closest('.dd-col'));
}

/** Whether the columns may be drawn anew. What was typed asks first; a mail is kept as a draft. */
export async function mayLeave(): Promise<boolean> {
  if (isWriting() && !(await on._inboxComposeClose())) return false;
  if (!isTyped()) return true;
  return on.showConfirm('Discard what you typed?', ['It is not saved yet.'], 'Discard');
}

/** What a column is about: as long as that stays the same, its reader is left where they are. */
function aboutIn(id: ColumnId): string {
  const { entityType, companyId, section, item, threads, threadSel, aiSel } = _ddState;
  const picked = id === 'ddCol3' ? [] : [item, threads[threadSel]?.key, aiSel];
  return JSON.stringify([entityType, companyId, section, ...picked]);
}

/** Writes a column, unless all of it stands there already; whether it was written. */
export function fill(id: ColumnId, content: Html): boolean {
  const column = document.getElementById(id);
  // A mail that is being written there stays.
  if (!column || (id === 'ddCol5' && isWriting())) return false;
  const [about, { scrollTop }] = [aboutIn(id), column];
  if (!rewrite(column, content)) return false;
  column.scrollTop = column.dataset['about'] === about ? scrollTop : 0;
  column.dataset['about'] = about;
  return true;
}

/** Draws a section's content below its buttons. */
export function drawContent(key: string, content: Html): void {
  fill('ddCol3', html`${on._ddToolbar(key)}${content}`);
}

/** A few words where an item's details would stand. */
export function sayInDetails(text: string): void {
  fill('ddCol4', empty({ text }));
}

/** Reads a section again whose content was changed, where it is the one on screen. */
export async function showAgain(key: string): Promise<void> {
  if (shownPanel() === 'deepdive' && _ddState.section === key) await on._ddLoadSection(key);
}
