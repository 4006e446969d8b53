import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit/button.ts';
import { avatar, logoTile } from '#core/page/kit/portrait.ts';
import { firstText } from '#records/shared/first-text.ts';
import { saveNote } from '../arrange/save.ts';
import { canEdit, isEditing } from '../editing.ts';
import { neighbours } from '../neighbours.ts';
import type { PageState } from '../page-state.ts';

/** What a record is called: its name, else a person's two names, else its id. */
export function nameOf(record: { [field: string]: unknown }, id: string): string {
  return firstText(record, 'name', 'companyName', 'title') || `${firstText(record, 'firstName')} ${firstText(record, 'lastName')}`.trim() || id;
}

function ways(state: PageState): Html {
  const editing = isEditing();
  const arranging = on._edInlineEdit;
  return html`${canEdit(state) && button({ label: 'Edit fields', icon: 'pencil', ...(editing && { on: true }), press: call('_edEditFields'), more: { id: 'edEdit' } })}
    ${neighbours.openShareAccountModal && button({ label: 'Share', icon: 'share', press: call('_edShare'), more: { id: 'edShare' } })}
    ${button({ label: 'Arrange cards', icon: 'move', ...(arranging && { on: true }), press: call('_edToggleInline'), more: { id: 'edInline' } })}
    ${button({ label: 'Customize layout', icon: 'sliders', press: call('_edCustomize'), more: { id: 'edCustomize' } })}`;
}

function topRow(state: PageState): Html {
  const back = on._navLocLabel(on._navStack.at(-1));
  const leave = state.mountEl
    ? button({ label: back || 'Back', icon: 'back', press: call('_navGoBack'), more: { id: 'edBack' } })
    : button({ label: 'Open its page', icon: 'external', press: call('_edOpenPreviewed') });
  return html`<div class="ed-top">${leave}<span class="ok" id="edEditState" role="status">${saveNote()}</span><span class="grow"></span>
    ${state.mountEl && ways(state)}${iconButton({ label: 'Refresh', icon: 'refresh', press: call('_entityReloadRecord'), more: { id: 'edRefresh' } })}
  </div>`;
}

function band({ type, id, record }: PageState): Html {
  const name = nameOf(record, id);
  const mark = type === 'contact' || type === 'lead' ? avatar({ name, size: 44 }) : logoTile({ name, size: 44 });
  return html`<div class="rc-band">${mark}<div class="grow"><h1 class="edFlowName">${name}</h1></div></div>`;
}

export function writeHead(state: PageState): Html {
  const own = { class: 'rcx-head', id: 'edRecordHead', 'data-type': state.type };
  return html`${topRow(state)}${!on._edInlineEdit && html`<div${attributes(own)}>${band(state)}</div>`}`;
}
