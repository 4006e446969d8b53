import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';

const rating: Loader<typeof import('./rating/dialog.ts')> = loader(() => import('./rating/dialog.ts'));
const ofRating = ['_dsfScope', '_oppDealClose', '_oppDealModal', '_oppDealPull', '_oppDealRender', '_oppDealSave'] as const;

type Rating = LaterOf<typeof rating, (typeof ofRating)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Rating {}
}
expose(later(rating, ofRating));
