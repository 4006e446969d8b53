import { call, event } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { _inboxSecOpen } from '../rail/sections.ts';

interface Section {
  key: string;
  title: string;
  rows: Html[];
  /** How it stands until the user folds or unfolds it. */
  open: boolean;
  /** With a box that ticks all its rows. */
  ticks?: boolean;
}

/** A part of a bucket's list that can be folded away. */
export function listSection({ key, title, rows, open, ticks }: Section): Html {
  const isOpen = _inboxSecOpen[key] ?? open;
  const box = {
    'data-sec': key,
    title: `Select all in ${title}`,
    'aria-label': `Select all in ${title}`,
    onclick: call('_inboxSecSelAll', event, key),
  };
  return html`<div class="inb-sec">
      ${ticks && rows.length > 0 && html`<input type="checkbox" class="chk insecall"${attributes(box)} />`}
      <button type="button" class="grow" aria-expanded="${String(isOpen)}" onclick="${call('_inboxToggleSec', key)}"><span id="inseccaret_${key}" aria-hidden="true">${isOpen ? '▾' : '▸'}</span> ${title} (${rows.length})</button>
    </div>
    <div id="insec_${key}" role="list" ${!isOpen && 'hidden'}>${rows.length ? rows : html`<p class="empty" role="listitem">None.</p>`}</div>`;
}
