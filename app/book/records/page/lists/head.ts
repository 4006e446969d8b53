import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { _listTypeIsListish } from '#book/lists/shared/list-type.ts';
import { _edtDef, wordFor } from '../types.ts';

/** The title of a list and what can be done with it as a whole. */
export function listHead(type: string, title: string, containerId: string): Html {
  return html`<div class="head">
      <h1>${title}</h1>
      <span class="grow"></span>
      ${_listTypeIsListish(type, _edtDef(type) ?? { type }) && on._listsTabsHtml('records', type)}
      <span class="row with-rows">
        ${button({ label: 'Saved views', icon: 'bookmark', press: call('_svOpenMenu', type), more: { 'data-views': type, 'aria-haspopup': 'dialog' } })}
        ${button({ label: 'Manage columns', icon: 'columns', press: call('openManageColumns', type) })}
      </span>
      ${_edtDef(type) && button({ label: 'Edit type', icon: 'layers', press: call('_ceEditTypeClick', element), more: { 'data-et-type': type } })}
      ${button({ label: `New ${wordFor(type, 1)}`, kind: 'primary', press: call('_etNewRecord', type), more: { class: 'btn primary new' } })}
    </div>
    <div id="${containerId}"></div>`;
}

/** Leads also come by themselves, from the forms of the user's website. */
export const pullNow = (): Html =>
  button({
    label: 'Pull now',
    icon: 'refresh',
    kind: 'quiet',
    press: call('_leadsPull', element),
    more: { title: 'Brings in what the forms of your website sent' },
  });

/** The first row of a list that has none yet: what comes first, and the way there. The inbox offers whoever writes, and the team's part what colleagues have. */
export function firstStep(type: string): Html {
  return html`<span><b class="strong">No ${wordFor(type, 2)} yet.</b> Start with the list you already keep.</span>
    ${button({ label: 'Import a spreadsheet', kind: 'primary', press: call('_etImportInto', type) })}
    <span class="muted">or drop the file on this sheet</span>${type === 'lead' && pullNow()}<mail-records${attributes({ type })}></mail-records><team-records${attributes({ type })}></team-records>`;
}

/** Work and the user's own life have a list each, and all records stand on the one that isn't shown. */
export function allElsewhere(type: string): Html {
  const other = on._zvUiMode() === 'life' ? 'work' : 'life';
  return html`<span><b class="strong">No ${wordFor(type, 2)} on this side.</b> They all belong to ${other}.</span>
    ${button({ label: `Switch to ${other}`, kind: 'line', press: call('_zvModeToggle') })}`;
}

export function noMatch(type: string): Html {
  return html`<span><b class="strong">No ${wordFor(type, 2)} match.</b> Something filters them all out.</span>
    ${button({ label: 'Clear filters', kind: 'line', press: call('_etClearFilters', type) })}`;
}
