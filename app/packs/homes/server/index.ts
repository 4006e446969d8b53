import { provide, type ServerFeature } from '#core/server/feature.ts';
import { homesForSale } from '#day/start/server/door.ts';
import { _reContextForAI } from './ai-context.ts';
import { buyerInterest } from './ai-tool.ts';
import { _bzBuyers } from './buyers.ts';
import { briefLines } from './brief-lines.ts';
import { contactIndex, makeContactIndex } from './contact-index.ts';
import { buyers, listings, personKeys } from './door.ts';
import { makeHomesForSale } from './for-sale.ts';
import { findBuyer } from './jobs/find-buyer.ts';
import { quietBuyers, searchOf } from './jobs/quiet-buyers.ts';
import { sellerUpdate } from './jobs/seller-update.ts';
import { makeListings } from './listings.ts';
import { makeMarket, market } from './matching/market.ts';
import { makeSearches, searches } from './matching/searches.ts';
import { ownTrade } from './own-trade.ts';
import { finishExample } from './pack/finish-example.ts';
import { REAL_ESTATE } from './pack/real-estate.ts';
import { homeRecipes } from './recipes.ts';
import { _hzWordsMigrate } from './word-renames.ts';
import { makeZoneStars, zoneStars } from './zones/stars.ts';
import { makePersonKeys } from './zones/zone-records.ts';

export const homes: ServerFeature = {
  config: { secrets: ['mlsFeeds[].secret', 'personKeySeed'], mintedOnce: ['personKeySeed'] },
  verticalPacks: [REAL_ESTATE],
  finishExample,
  tables: {
    indexed: {
      on_market: ['propertyRef', 'listingAgentRef'],
      buyer_need: ['buyerRef'],
      showing: ['listingId', 'showingDayId', 'buyerRef', 'buyerAgentRef'],
      offer: ['listingRef'],
      transaction: ['listingRef', 'propertyRef'],
    },
  },
  services: [
    provide(buyers, (app) => ({ _bzBuyers: (recordId) => _bzBuyers(app, recordId) })),
    provide(contactIndex, makeContactIndex),
    provide(listings, makeListings),
    provide(homesForSale, makeHomesForSale),
    provide(market, makeMarket),
    provide(searches, makeSearches),
    provide(zoneStars, makeZoneStars),
    provide(personKeys, makePersonKeys),
  ],
  agentJobs: [findBuyer, quietBuyers, sellerUpdate],
  automationRecipes: homeRecipes,
  briefLines,
  factHolders: searchOf,
  ownTrade,
  aiTools: [buyerInterest],
  cardContracts: { realEstate: { aiContext: _reContextForAI } },
  start(app) {
    app.after('renaming what goes by another word now', 3000, () => _hzWordsMigrate(app));
  },
};
