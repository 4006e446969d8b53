import type { Answered } from '#core/server/feature.ts';
import { answerBuyerMatches } from './matches.ts';
import { answerMakeOpenHouse } from './make-open-house.ts';
import { answerOpenHouseSetup } from './open-house.ts';
import { answerSellerHomes } from './seller-homes.ts';
import { answerStartZone } from './zone.ts';

/** What the start page asks of this line of work. */
export const startRoutes: Answered[] = [answerSellerHomes, answerMakeOpenHouse, answerOpenHouseSetup, answerStartZone, answerBuyerMatches];
