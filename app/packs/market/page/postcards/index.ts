/** Postcards about what sold, or about a listing, to the owners of an area's homes. */
import { expose } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

export { _mlrOpen } from './window.ts';
