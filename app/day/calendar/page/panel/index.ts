/** The calendar's functions come with the second half, and the first script announces none of them: no early screen calls one. */
import { expose } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';
import './panel.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
