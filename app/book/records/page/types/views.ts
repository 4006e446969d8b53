import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, field, pageHead, partHead, tabs } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { openFields } from '../fields/screen.ts';
import { _etRenderList } from './list.ts';
import { _vpAuthorFill } from './packs.ts';
import { _epdRender } from './page-default.ts';

interface View {
  label: string;
  content(): Html;
  /** Fills what the content leaves open. */
  fill(place: HTMLElement): unknown;
}

function recordPage(): Html {
  return html`<p class="hint">The cards that the pages of new types start with. Each type’s page can be arranged on its own later.</p>
    ${partHead({ title: 'Cards' })}<div class="boxes" id="epdCards"></div>
    ${partHead({ title: 'Custom cards' })}<div class="boxes" id="epdCc"></div>
    ${partHead({ title: 'Cards that list related records' })}<div class="inset" id="epdCustom"></div>
    <div class="acts">${button({ label: 'Save', kind: 'primary', press: call('_epdSave') })}<span id="epdStatus" role="status"></span></div>`;
}

function packs(): Html {
  const file = { type: 'file', id: 'vpFile', accept: '.json,application/json', hidden: true, onchange: call('_vpImportFile', element) };
  return html`<div id="verticalPacks"></div>
    ${partHead({ title: 'Packs as files' })}
    <p class="hint">A pack can also be a file with record types. Hand yours to a colleague, or install one that you were given; records are not in it.</p>
    <div class="acts"><label class="btn line" tabindex="0">Choose a file<input${attributes(file)} /></label></div>
    ${partHead({ title: 'Export your types' })}
    <div class="chips" id="vpTypes"></div>
    <div class="inset">${field({ label: 'Name', more: { id: 'vpLabel', placeholder: 'My pack' } })}${field({ label: 'In a line', more: { id: 'vpTagline' } })}</div>
    <div class="acts">${button({ label: 'Export', kind: 'primary', press: call('_vpExport') })}</div>`;
}

const views = {
  types: { label: 'Types', content: () => html`<div id="etList"></div>`, fill: _etRenderList },
  fields: { label: 'Fields', content: () => html``, fill: openFields },
  page: { label: 'Record page', content: recordPage, fill: _epdRender },
  packs: { label: 'Packs', content: packs, fill: _vpAuthorFill },
} satisfies Record<string, View>;
type Key = keyof typeof views;

let shown: Key = 'types';

function isView(key: string): key is Key {
  return Object.hasOwn(views, key);
}

function write(): Html {
  const add = shown === 'types' && button({ label: '+ New Entity Type', kind: 'primary', press: call('_etModalOpen') });
  const all = Object.entries(views).map(([key, { label }]) => ({ key, label }));
  return html`${pageHead({ title: 'Entity types', actions: html`${add}` })}
    ${tabs({ label: 'Entity types', tabs: all, on: shown, press: (key) => call('_etShowView', key) })}
    <div class="type-view">${views[shown].content()}</div>`;
}

/** Shows the record types and what belongs to them, at the view that was open last. */
export async function openTypes(place: HTMLElement): Promise<void> {
  rewrite(place, write());
  await views[shown].fill(place.querySelector('.type-view') as HTMLElement);
}

export async function _etShowView(key: string): Promise<void> {
  const place = document.getElementById('panel-entity-types');
  if (!isView(key) || !place) return;
  shown = key;
  await openTypes(place);
  place.querySelector<HTMLElement>('[role=tab][aria-selected=true]')?.focus();
}
