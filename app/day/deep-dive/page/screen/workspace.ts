import type { Html } from '#core/page/html.ts';
import { html } from '#core/page/html.ts';
import { fill } from './place.ts';

/** What can be done with the record, in the last column. */
export function _ddWorkspace(): void {
  fill('ddCol5', workspaceHtml());
}
function workspaceHtml(): Html {
  return html``;
}
