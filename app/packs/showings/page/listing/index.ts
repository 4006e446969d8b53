/** The showings of a listing; they come when one is first opened. */
import { expose } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

export { _lsCardHtml, type Showings } from './showings.ts';
