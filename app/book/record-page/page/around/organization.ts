import { attributes, html, type Html } from '#core/page/html.ts';

export const corpLabel = 'Dizu Rov';

/** The place in which the organization's activity around a record shows. */
export function _edCorpPageHtml({ type, id }: { type: string; id: string }): Html {
  const mount = `tsCorpHub_${id.replace(/[^\w-]/g, '')}`;
  const own = { id: mount, 'data-tscorp': '1', 'data-etype': type, 'data-eid': id, 'data-keep': mount };
  return html`<div${attributes(own)}><p class="muted">Loading team activity…</p></div>`;
}
