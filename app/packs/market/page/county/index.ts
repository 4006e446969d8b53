/** The counties whose parcel rolls say who owns each home, and who has bought one lately. */
import { expose } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';
import './county.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

export { _reCtyOpen } from './dialog.ts';
export { _reCtyLine } from './reading.ts';
