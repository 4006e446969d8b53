import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit/button.ts';
import { avatar, logoTile } from '#core/page/kit/portrait.ts';
import { firstText } from '#records/shared/first-text.ts';
import type { PageState } from '../page-state.ts';

/** What a record is called: its name, else a person's two names, else its id. */
export function nameOf(record: { [field: string]: unknown }, id: string): string {
  return firstText(record, 'name', 'companyName', 'title') || `${firstText(record, 'firstName')} ${firstText(record, 'lastName')}`.trim() || id;
}

function topRow(): Html {
  const back = on._navLocLabel(on._navStack.at(-1));
  return html`<div class="ed-top">
    ${button({ label: back || 'Back', icon: 'back', press: call('_navGoBack'), more: { id: 'edBack' } })}
    <span class="ok" id="edEditState" role="status"></span><span class="grow"></span>
    ${iconButton({ label: 'Refresh', icon: 'refresh', press: call('_entityDetailRefresh'), more: { id: 'edRefresh' } })}
  </div>`;
}

function band({ type, id, record }: PageState): Html {
  const name = nameOf(record, id);
  const mark = type === 'contact' || type === 'lead' ? avatar({ name, size: 44 }) : logoTile({ name, size: 44 });
  return html`<div class="rcx-head" id="edRecordHead" data-type="${type}"><div class="rc-band">${mark}<div class="grow"><h1 class="edFlowName">${name}</h1></div></div></div>`;
}

export function writeHead(state: PageState): Html {
  return html`${topRow()}${band(state)}`;
}
