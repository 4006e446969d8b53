import { call } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { steady } from '#core/page/kit/marks.ts';

export interface TabMeta {
  label: string;
  /** Keeps its hue in every theme; the theme says how light it is. */
  colour: string;
  title: string;
}
/** A page that shows what lives around a record, beside those of its layout. */
export interface AroundPage extends Partial<TabMeta> {
  /** In `data-page` of the page and its tab. */
  id: string;
  label: string;
  marks?: Record<string, string>;
  content: Html;
}

export function aroundTab({ id, label, title, colour, marks }: AroundPage, active: boolean): Html {
  const own = {
    type: 'button',
    role: 'tab',
    class: active ? 'ed-page-tab around ed-tab-on' : 'ed-page-tab around',
    'data-page': id,
    ...marks,
    title,
    style: colour && `--tab:${colour}`,
    'aria-selected': String(active),
    tabindex: active ? 0 : -1,
    onclick: call('_edShowPage', id),
  };
  return html`<button${attributes(own)}>${steady(label)}</button>`;
}

export function aroundContainer({ id, label, content }: AroundPage, active: boolean): Html {
  return html`<div${attributes({ class: 'ed-page', role: 'tabpanel', 'aria-label': label, 'data-page': id, hidden: !active })}>${content}</div>`;
}

/** What is open in such a page stays when the record is drawn anew: its elements with the same `data-keep` move over. */
export function keepOpen(before: ParentNode, fresh: ParentNode): void {
  for (const place of fresh.querySelectorAll<HTMLElement>('[data-keep]')) {
    const old = before.querySelector(`[data-keep="${CSS.escape(place.dataset['keep'] ?? '')}"]`);
    if (old) place.replaceWith(old);
  }
}
