import { expose } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { storedFocus } from '../focus.ts';
import * as handlers from './handlers.ts';
import './mapper.css';
import { _geoMapRender } from './render.ts';
import { load, mapper, restore } from './state.ts';
import { followMove } from './suggest.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
restore();

/** Opens the page; another screen, or another window, may have handed it records meanwhile. */
export async function openMapper(): Promise<void> {
  if (storedFocus()?.at !== mapper._geoFocus?.at) {
    restore();
    mapper._geoData = null;
  }
  await refreshMapper();
}

/** Reads the map again; until then, and where that fails, what it shows stays. */
export async function refreshMapper(): Promise<void> {
  const trouble = mapper._geoData ? await load() : undefined;
  followMove();
  if (trouble) showToast({ kind: 'error', title: 'The map could not be read again', msg: trouble });
  await _geoMapRender();
}

addEventListener('storage', ({ key }) => {
  if (key === 'zovira_geo_focus' && document.querySelector('#panel-geomap.active')) void openMapper();
});
