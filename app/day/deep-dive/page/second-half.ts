import { announce, call, expose, on } from '#core/page/handlers.ts';
import { addToHead } from '#core/page/head-actions.ts';
import { button } from '#core/page/kit.ts';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

addToHead(({ type, id }) =>
  type === 'company' && on._zvUiMode() !== 'life'
    ? button({ label: 'Deep Dive', icon: 'layers', small: true, press: call('_ddOpenFor', type, id) })
    : '',
);

/** The workspace is large and seldom open, so it comes with the first call of one of these. */
announce(
  ['loadDeepDive', '_ddAddOpp', '_ddAddTask', '_ddLoadSection', '_ddOpenFor', '_ddRefresh', '_ddSelectCompany'],
  () => import('./screen/index.ts'),
);
