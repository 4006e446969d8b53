import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit/button.ts';
import { recordRow } from '#core/page/record-row.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { saveNote } from '../arrange/save.ts';
import { writeHeader } from '../band/band.ts';
import { designOf } from '../band/design.ts';
import { bandStyle } from '../band/paint.ts';
import { canEdit, isEditing } from '../editing.ts';
import { _zvHeaderQuickActions } from '../header/ask.ts';
import { contactButtons } from '../header/contact-status.ts';
import { customerButton } from '../header/customer.ts';
import { leadButton } from '../header/lead-mail.ts';
import { starButton } from '../header/star.ts';
import type { PageState } from '../page-state.ts';

/** What can be done with the record and its page. A mode that is on is outlined; pressing again leaves it. */
function ways(state: PageState): Html {
  return html`${state.type === 'company' && [starButton(firstText(state.record, 'companyName', 'name')), customerButton(state.id)]}${contactButtons(state)}${leadButton(state)}${_zvHeaderQuickActions(state)}
    ${canEdit(state) && button({ label: 'Edit fields', icon: 'pencil', on: isEditing(), press: call('_edEditFields'), more: { id: 'edEdit' } })}
    ${button({ label: 'Share', icon: 'share', press: call('_edShare', element), more: { id: 'edShareMenu', title: 'Share this record', 'aria-haspopup': 'menu' } })}
    ${button({ label: 'Arrange cards', icon: 'move', on: on._edInlineEdit, press: call('_edToggleInline'), more: { id: 'edInline', title: 'Move and size the cards where they stand' } })}
    ${button({ label: 'Customize layout', icon: 'sliders', press: call('_edCustomize'), more: { id: 'edCustomize', title: 'Choose the pages and their cards' } })}`;
}

function topRow(state: PageState): Html {
  const back = on._navLocLabel(on._navStack.at(-1));
  const leave = state.mountEl
    ? button({ label: back || 'Back', icon: 'back', press: call('_edGoBack'), more: { id: 'edBack' } })
    : button({ label: 'Open its page', icon: 'external', press: call('_edOpenPreviewed') });
  const refresh = iconButton({ label: 'Refresh', icon: 'refresh', press: call('_entityReloadRecord'), more: { id: 'edRefresh' } });
  const { beside, end } = state.mountEl ? recordRow(html`${ways(state)}${refresh}`) : { beside: '', end: refresh };
  return html`<div class="ed-top">${leave}${beside}<span class="ok" id="edEditState" role="status">${saveNote()}</span><span class="grow"></span>
    ${end}
    ${!state.mountEl && iconButton({ label: 'Close', icon: 'close', press: call('_dialogClose', element) })}
  </div>`;
}

/** The row of buttons and the record's head; while the cards are arranged the head steps aside. */
export function writeHead(state: PageState): Html {
  const own = { class: 'rcx-head', id: 'edRecordHead', 'data-type': state.type, style: bandStyle(designOf(state.type)?.accent) };
  return html`${topRow(state)}${!on._edInlineEdit && html`<div${attributes(own)}>${writeHeader(state)}</div>`}`;
}
