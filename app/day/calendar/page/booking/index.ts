/** The booking page, in Settings and in the composer: loaded when it is opened. */
import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';

export const settings: Loader<typeof import('./settings.ts')> = loader(() => import('./settings.ts'));
const ofSettings = ['_bkAddWin', '_bkDropWin', '_bkPublish', '_bkSave', '_bkSettingsLoad', '_bkWinChanged'] as const;
const offer: Loader<typeof import('./offer.ts')> = loader(() => import('./offer.ts'));
const ofOffer = ['_zvOfferInsert', '_zvOfferTimes'] as const;

type Settings = LaterOf<typeof settings, (typeof ofSettings)[number]>;
type Offer = LaterOf<typeof offer, (typeof ofOffer)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Settings, Offer {}
}
expose({ ...later(settings, ofSettings), ...later(offer, ofOffer) });
