import './index.ts';
import { expose, on } from '#core/page/handlers.ts';
import { followPages, panel, shownPanel } from '#core/page/panels.ts';
import './around/around.css';
import './details/section.ts';
import './editor/editor.css';
import * as handlers from './handlers.ts';
import './needs/needs.css';
import './needs/section.ts';
import { followReviews } from './needs/verbs.ts';
import { showsAnyOf } from './news.ts';
import { hostPanel, listPage } from './open.ts';
import { leaveArrangingByKey } from './refresh.ts';
import { keepUnsaved } from './unsaved.ts';
import './record-page.css';
import './band/look/band-look.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {
    /** The details card of a record is a form. */
    readonly _edtEdit: boolean;
  }
}
expose(handlers);
followReviews();
Object.defineProperty(window, '_edtEdit', { get: () => on._cardEditing('entity_details') === 'fields' });
document.addEventListener('keydown', leaveArrangingByKey);
followPages(() => {
  if (shownPanel() !== hostPanel) keepUnsaved();
});
panel({
  key: hostPanel,
  label: 'Record',
  icon: 'card',
  within: listPage,
  shows: showsAnyOf,
  open(place) {
    // to read its HTML would write out the whole record that stands there
    if (!place.firstChild) place.innerHTML = '<div id="viewEntityDetail"></div>';
  },
});
