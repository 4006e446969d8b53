import { expose, on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import * as handlers from './handlers.ts';
import './intros.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
handlers._zvErrWatch();

panel({
  key: 'support',
  label: 'Support',
  also: 'help',
  icon: 'help',
  open(place) {
    if (!place.querySelector('#supportMount')) place.innerHTML = '<div id="supportMount"></div>';
    return on.loadSupport();
  },
});

addEventListener('DOMContentLoaded', () => {
  if (new URLSearchParams(location.search).get('whatsnew') === '1') void on._zvWhatsNewShow(true);
  else if (!on._zvWinFrame && !on._zvSplitFrame) setTimeout(() => on._zvWhatsNewMaybe(), 2600);
});
