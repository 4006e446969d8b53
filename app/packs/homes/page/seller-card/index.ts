/** The page of a listing's seller, as its agent looks after it. */
import { expose } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

export { readCard } from './deeds.ts';
export { cardHtml } from './draw.ts';
export { _szState } from './state.ts';
