import { expose } from '#core/page/handlers.ts';
import './card/opportunities-card.ts';
import { openDeal } from './deal/open-deal.ts';
import './deals.css';
import * as handlers from './handlers.ts';
import './index.ts';
import './pricing/card.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {
    /** The deal whose page is open. */
    readonly _currentOppDetail: ReturnType<typeof openDeal>;
  }
}
expose(handlers);
Object.defineProperty(window, '_currentOppDetail', { get: openDeal });
