import { expose } from '#core/page/handlers.ts';
import './cards.css';
import './custom/custom.css';
import * as handlers from './handlers.ts';
import './suggestions/section.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
