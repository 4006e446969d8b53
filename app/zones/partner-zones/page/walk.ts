// Picks a partner, and leads through making a page for each of their people.
import { expose } from '#core/page/handlers.ts';
import * as inside from './inside.ts';

type Own = typeof inside;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(inside);

export { open } from './screens.ts';
export { openList } from './list.ts';
