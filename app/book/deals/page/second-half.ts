import { expose } from '#core/page/handlers.ts';
import './card/opportunities-card.ts';
import './deals.css';
import * as handlers from './handlers.ts';
import './index.ts';
import './pricing/card.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
