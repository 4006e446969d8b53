import { expose, wrap } from '#core/page/handlers.ts';
import { renderNavManager } from './board.ts';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

// whatever changes the menus shows on the board too
wrap('applyNav', 'menu manager', (before) => () => {
  before();
  renderNavManager();
});

export { openBoard, openCard } from './board.ts';
