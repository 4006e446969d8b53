import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty } from '#core/page/kit.ts';

export type ColumnId = 'ddCol2' | 'ddCol3' | 'ddCol4' | 'ddCol5';

export function fill(id: ColumnId, content: Html): void {
  const column = document.getElementById(id);
  if (!column) return;
  column.innerHTML = content.text;
  column.scrollTop = 0;
}

/** Draws a section's content below its buttons. */
export function drawContent(key: string, content: Html): void {
  fill('ddCol3', html`${on._ddToolbar(key)}${content}`);
}

/** A few words where an item's details would stand. */
export function sayInDetails(text: string): void {
  fill('ddCol4', empty({ text }));
}
