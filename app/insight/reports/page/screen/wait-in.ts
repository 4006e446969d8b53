import { drawInto } from '#core/page/form-lines.ts';
import { html } from '#core/page/html.ts';

/** Says that rows are on their way where none stand yet; those that stand stay until the new ones are there. */
export function waitIn(id: string): void {
  if (!document.getElementById(id)?.childElementCount) drawInto(id, html`<p class="rp-lead muted">Loading...</p>`);
}
