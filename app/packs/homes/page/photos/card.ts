import { takeDropped } from '#core/page/dropped-files.ts';
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { counted } from '#core/shared/counted.ts';
import { packCards } from '../../shared/pack-cards.ts';
import { type HomePhotos, homePhotos, type Photo } from '../../shared/photos.ts';
import { _phGallery, addPhotos } from './gallery.ts';
import { smallSrc } from './viewer.ts';
import './photos.css';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Absent when they could not be read. */
    photos?: HomePhotos;
  }
}
const section = 'home_photos';

function tile(type: string, id: string, { id: photo }: Photo, at: number, borrowed: boolean): Html {
  const own = {
    type: 'button',
    'aria-label': at === 0 ? 'The cover' : `Photo ${at + 1}`,
    onclick: call('_phViewOpen', type, id, at, borrowed),
  };
  return html`<button${attributes(own)}><img src="${smallSrc(photo)}" alt="" loading="lazy" /></button>`;
}

packCards.add(section);
registerSection({
  type: section,
  label: 'Photos',
  desc: 'Pictures of the home; the first is its cover wherever it is shown',
  category: 'core',
  defaultSize: { w: 5, h: 3 },
  fits: ['carried', 'property', 'area'],
  tables: ['document'],
  async loadEntity({ type, id }) {
    const answer = await ask(homePhotos, { type, id });
    return answer.ok ? { photos: answer } : {};
  },
  count: ({ photos }) => photos?.own.length || undefined,
  headerActions: ({ photos, type, id }) =>
    photos?.own.length ? iconButton({ label: 'Add photos', icon: 'plus', small: true, press: call('_phAdd', type, id) }) : '',
  renderEntity({ photos, type, id }) {
    if (!photos) return unread('Photos', section);
    const { own, borrowed, source } = photos;
    const shown = own.length ? own : borrowed;
    _phGallery[`${type}:${id}`] = shown.map((photo) => photo.id);
    const add = button({ label: 'Add photos', small: true, press: call('_phAdd', type, id) });
    const copy =
      source &&
      button({
        label: `Copy ${counted(source.n, 'photo')} from ${source.name}`,
        small: true,
        press: call('_phCopyFrom', source.type, source.id, type, id),
      });
    if (!shown.length) return empty({ text: 'No photos yet.', action: html`${copy}${add}` });
    const isBorrowed = !own.length;
    return html`<div class="ph-grid">${shown.map((photo, at) => tile(type, id, photo, at, isBorrowed))}</div>
      ${isBorrowed && empty({ text: 'Shown from the home’s other record.', action: html`${copy}${add}` })}`;
  },
  afterRender({ type, id }, root) {
    const card = root.querySelector<HTMLElement>(`.card[data-edkey="${section}"]`);
    if (card) takeDropped(card, (files) => addPhotos(type, id, files));
  },
});
