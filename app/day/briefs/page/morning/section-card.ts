/** A section of the brief whose lines can be ticked, and what is done with those that are. */
import { call, checked, type Handlers } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import type { ItemRef } from '../../shared/morning-brief.ts';
import { keyOf, type Selectable } from './state.ts';

type Bulk = Parameters<Handlers['_briefBulk']>[1];
const labels: Record<Bulk, string> = { draft: 'Draft follow-ups', task: 'Add tasks', unhot: 'Not hot', dismiss: 'Mute today' };

export function pickBox(section: Selectable, item: ItemRef, name: string): Html {
  const own = {
    type: 'checkbox',
    class: 'chk',
    'data-pick': keyOf(item),
    'aria-label': `Select ${name}`,
    onchange: call('_briefPick', section, keyOf(item), checked),
  };
  return html`<input${attributes(own)} />`;
}

interface Section {
  title: Html;
  body: Html;
  actions: readonly Bulk[];
  class?: string;
}

/** Actions on a selection stand at the right end of the head, while there is one. */
export function sectionCard(section: Selectable, { title, body, actions, class: kind = '' }: Section): Html {
  const all = {
    type: 'checkbox',
    class: 'chk',
    id: `briefAll_${section}`,
    'aria-label': 'Select all',
    onchange: call('_briefPickAll', section, checked),
  };
  const clear = {
    type: 'button',
    class: 'link',
    id: `briefClear_${section}`,
    hidden: true,
    onclick: call('_briefPickAll', section, false),
  };
  return html`<section${attributes({ class: `card ${kind}`.trim(), 'data-zvbsec': section })}>
    <header><h2>${title}</h2><input${attributes(all)} /><span class="grow"></span>
      <span class="muted" id="briefCnt_${section}"></span><button${attributes(clear)}>Clear</button>
      <span class="brief-bulk" id="briefBulk_${section}" hidden>${actions.map((action) => button({ label: labels[action], small: true, press: call('_briefBulk', section, action) }))}</span></header>
    ${body}
  </section>`;
}
