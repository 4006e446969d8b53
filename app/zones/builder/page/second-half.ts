import { announce, expose, on } from '#core/page/handlers.ts';
import { addToHead } from '#core/page/head-actions.ts';
import { goTo, panel } from '#core/page/panels.ts';
import * as handlers from './handlers.ts';
import { launchAction } from './launch/account-button.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
// Record pages file reports with these too, before any zone was opened.
announce(['_rbPickFile', '_rbPagesRender', '_rbShrinkImage'], () => import('./builder.ts'));
addToHead(launchAction);
on._zvsAction('prospect_zone', async ({ who }) => (await import('./builder.ts')).openZn(who));

panel({
  key: 'roombuilder',
  label: 'Zone builder',
  icon: 'share',
  within: () => 'shared-accounts',
  // It shows the zone that was opened last, as it was left.
  open: (place) => place.querySelector('#rbLeft') ?? goTo('shared-accounts'),
});
