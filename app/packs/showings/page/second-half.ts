import { call, element, expose, later, type LaterOf, type Loader, loader, on } from '#core/page/handlers.ts';
import { addToHead } from '#core/page/head-actions.ts';
import { html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit.ts';
import { cards } from './cards.ts';
import * as handlers from './handlers.ts';
import { fillNext, joinHome } from './home-slot.ts';

const flow: Loader<typeof import('./flow/index.ts')> = loader(() => import('./flow/index.ts'));

type Own = typeof handlers &
  LaterOf<typeof flow, '_sdfOpen' | '_sdfDay' | '_sdfOpenDay'> &
  LaterOf<typeof cards, '_sdStopFromRecord' | '_sdZoneLine'>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
expose({ ...later(flow, ['_sdfOpen', '_sdfDay', '_sdfOpenDay']), ...later(cards, ['_sdStopFromRecord', '_sdZoneLine']) });
joinHome();
void fillNext();

on._zvsAction('showing_day', (options) => on._sdfOpen(options));
on._zvsOpens('showing_day', (id) => void on._sdfDay(id));

addToHead(({ type, id, record: { status, zevirToken, zevirClosedAt } }) => {
  if (type !== 'showing_day') return '';
  const done =
    status !== 'Completed' && button({ label: 'Mark as done', small: true, press: call('_sdSetStatus', id, 'Completed', false, element) });
  const isOut = Boolean(zevirToken && !zevirClosedAt);
  const off =
    status !== 'Cancelled' &&
    button({ label: 'Cancel the day', small: true, press: call('_sdSetStatus', id, 'Cancelled', isOut, element) });
  return html`${button({ label: 'See the day', icon: 'route', small: true, press: call('_sdfDay', id) })}${done}${off}${iconButton({ label: 'Show on the map', icon: 'place', small: true, press: call('_geoMapThis', type, id) })}`;
});
