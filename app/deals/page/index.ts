import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';
import './card/opportunities-card.ts';
import './deals.css';
import './pricing/card.ts';
import * as handlers from './handlers.ts';

const rating: Loader<typeof import('./rating/dialog.ts')> = loader(() => import('./rating/dialog.ts'));
const ofRating = ['_dsfScope', '_oppDealClose', '_oppDealModal', '_oppDealPull', '_oppDealRender', '_oppDealSave'] as const;

type Own = typeof handlers;
type Rating = LaterOf<typeof rating, (typeof ofRating)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own, Rating {}
}
expose(handlers);
expose(later(rating, ofRating));
