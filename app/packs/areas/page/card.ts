import { ask } from '#core/page/ask.ts';
import { request } from '#core/shared/route.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, textArea } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { areaSections } from '#packs/homes/shared/home-records.ts';
import { packCards } from '#packs/homes/shared/pack-cards.ts';
import { areaPhotos, offeredThumb, type OfferedPhoto } from '../shared/area-page.ts';
import { _arvDraftUndo, _arvPhList, _arvPhPicks, unsaved } from './state.ts';
import './areas.css';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** The free pictures that an area is offered. */
    areaOffers?: OfferedPhoto[];
  }
}
const section = 'area_page';

function tile(id: string, { key, caption, credit, license, have }: OfferedPhoto, at: number): Html {
  const isPicked = _arvPhPicks.get(id)?.has(key) === true;
  const own = {
    type: 'button',
    class: isPicked ? 'on' : undefined,
    'data-arvph': at,
    'aria-pressed': String(isPicked),
    disabled: have,
    title: [caption, credit, license, have && 'on file already'].filter(Boolean).join(' · '),
    onclick: call('_arvPhToggle', id, at),
  };
  const src = request(offeredThumb, { id, key }).path;
  return html`<button${attributes(own)}><img src="${src}" alt="${caption || 'A picture of the place'}" loading="lazy" /></button>`;
}

export const undoButton = (id: string): Html => button({ label: 'Undo', small: true, press: call('_arvUndo', id) });

/** The pictures that are offered, and what can be done with them. */
export function photoStrip(id: string): Html {
  const offered = _arvPhList.get(id) ?? [];
  const picked = _arvPhPicks.get(id)?.size ?? 0;
  const find = button({
    label: offered.length ? 'Look again' : 'Find free pictures',
    small: true,
    press: call('_arvPhotosFind', id, element),
  });
  const add =
    offered.length > 0 &&
    button({
      label: picked ? `Add ${picked} photo${picked === 1 ? '' : 's'}` : 'Add the picked ones',
      small: true,
      kind: 'line',
      disabled: !picked,
      press: call('_arvPhotosAdd', id, element),
      more: { id: `arvPhAdd_${id}` },
    });
  return html`${offered.length > 0 && html`<div class="area-photos">${offered.map((photo, at) => tile(id, photo, at))}</div>`}
    <div class="area-acts">${find}${add}</div>`;
}

packCards.add(section);
registerSection({
  type: section,
  label: 'What buyers read',
  desc: 'The area’s page, as it stands on every Rudi Zadu with a home here',
  category: 'core',
  defaultSize: { w: 7, h: 8 },
  fits: ['area'],
  recordFields: ['areaFacts', 'areaPhotoPool'],
  async loadEntity({ id }) {
    const answer = await ask(areaPhotos, { id });
    return answer.ok ? { areaOffers: answer.photos } : {};
  },
  afterRender: ({ id }) => void on._arvPreviewAgain(id),
  headerActions: ({ id }) => button({ label: 'Preview', small: true, press: call('_arvPreview', id) }),
  renderEntity({ type, id, record, areaOffers = [] }) {
    _arvPhList.set(id, areaOffers);
    const typed = unsaved.get(id);
    const box = ([key, label]: (typeof areaSections)[number]): Html => {
      const stored = firstText(record, key);
      return textArea({
        label,
        value: typed?.[key] ?? stored,
        rows: 3,
        input: call('_arvTyped', id),
        more: { 'data-arv': key, 'data-stored': stored, maxlength: 8000 },
      });
    };
    const waits = typed && html`Your change is not saved yet. ${_arvDraftUndo.has(id) && undoButton(id)}`;
    return html`<div id="arv_${id}" class="${typed ? 'area-boxes editing' : 'area-boxes'}">${areaSections.map(box)}</div>
      <div class="area-acts">
        ${button({ label: '✨ Draft from the county', kind: 'line', press: call('_arvDraft', type, id, element) })}
        <span class="grow"></span>${button({ label: 'Save', kind: 'line', press: call('_arvSave', type, id, element) })}
      </div>
      <p id="arvMsg_${id}" class="says" role="status">${waits}</p>
      <div id="arvPrev_${id}" class="area-preview" hidden></div>
      <div id="arvPh_${id}">${photoStrip(id)}</div>`;
  },
});
