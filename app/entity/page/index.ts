import { expose } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import './cards/details.ts';
import * as handlers from './handlers.ts';
import './news.ts';
import { hostPanel, listPage } from './open.ts';
import './page-state.ts';
import './record-page.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
panel({
  key: hostPanel,
  label: 'Record',
  icon: 'card',
  within: listPage,
  open(place) {
    place.innerHTML ||= '<div id="viewEntityDetail"></div>';
  },
});
