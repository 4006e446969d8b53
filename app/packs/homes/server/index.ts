import { provide, type ServerFeature } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { homesForSale } from '#day/start/server/door.ts';
import { mapHomes } from '#insight/maps/server/door.ts';
import type {} from '#day/briefs/server/door.ts';
import type {} from '#zones/builder/server/door.ts';
import { _reContextForAI } from './ai-context.ts';
import { buyerInterest } from './ai-tool.ts';
import { _bzBuyers } from './buyers.ts';
import { answerFaq } from './answer-faq.ts';
import { briefLines } from './brief-lines.ts';
import { contractCalendar, datesDue, datesOn } from './contract-dates.ts';
import { homeSteps } from './start/record-steps.ts';
import { contactIndex, makeContactIndex } from './contact-index.ts';
import { buyerPages, buyers, forDays, homeAreas, listingAgents, listings, market, ownAgent, personKeys, places, sales } from './door.ts';
import { makeForDays } from './for-days.ts';
import { makeHomesForSale } from './for-sale.ts';
import { followOpenHouses, followSale, keepOwnWord, placeOpenHouse } from './follow-sale.ts';
import { findBuyer } from './jobs/find-buyer.ts';
import { quietBuyers, searchOf } from './jobs/quiet-buyers.ts';
import { sellerUpdate } from './jobs/seller-update.ts';
import { answerManaged, makeListingAgents } from './listing-agents.ts';
import { joinCouple } from './join-couple.ts';
import { joinImported, joinTyped, ownOfListing } from './join-homes.ts';
import { makeListings } from './listings.ts';
import { ownContact } from './own-contact.ts';
import { answerIntake } from './intake/answer-intake.ts';
import { answerPhotos } from './home-photos.ts';
import { _ifSweep } from './intake/forms.ts';
import { answerInspections } from './inspections/answer-inspections.ts';
import { followReport } from './inspections/filing.ts';
import { matchTokens } from './mails/match-tokens.ts';
import { makeSentHomes, sentHomes } from './mails/sent-homes.ts';
import { answerMatches } from './matching/board.ts';
import { makeMarket } from './matching/market.ts';
import { makeSearches, renameSearch, searches } from './matching/searches.ts';
import { makeHomesOnMap } from './on-map.ts';
import { ownTrade } from './own-trade.ts';
import { answerFind, _findHome, findLinkHandOver, lookAfterLink, makeFindHome } from './find/find.ts';
import { pageLeftByComposer } from './find/send-page.ts';
import { finishExample } from './pack/finish-example.ts';
import { REAL_ESTATE } from './pack/real-estate.ts';
import { makePlaces } from './places.ts';
import { homeRecipes } from './recipes.ts';
import { makeSales, noteOnHome } from './sold.ts';
import { answerReport } from './report/listing-report.ts';
import { answerSellers } from './sellers/answer-sellers.ts';
import { around, makeAround } from './sellers/around.ts';
import { makeFollower } from './sellers/publish.ts';
import { _szTakeDownSweep, followSellerPage } from './sellers/take-down.ts';
import { startRoutes } from './start/index.ts';
import { answerTexts } from './text-homes.ts';
import { answerMilestone } from './milestones.ts';
import { keepFirstPrice } from './first-price.ts';
import { followAddress } from './named-after.ts';
import { leaveOldPlace } from './old-place.ts';
import { answerContract } from './start-contract.ts';
import { _hzWordsMigrate } from './word-renames.ts';
import { _bzTemplate } from '../shared/zone-content.ts';
import { answerZones } from './zones/answer-zones.ts';
import { makeHomeAreas } from './zones/areas.ts';
import { briefTile } from './zones/brief-tile.ts';
import { zoneHooks } from './zones/hooks.ts';
import { makeBuyerPages } from './zones/buyer-pages.ts';
import { readReplies } from './zones/questions.ts';
import { homeOfListing } from './shared-listing.ts';
import { makeZoneStars, zoneStars } from './zones/stars.ts';
import { keySeedHandOver, makePersonKeys } from './zones/zone-records.ts';

const intakeEveryMs = 5 * 60_000;
const sellersEveryMs = 2 * 60_000;

export const homes: ServerFeature = {
  config: { secrets: ['personKeySeed', 'handedKeySeeds'], mintedOnce: ['personKeySeed'] },
  handOver: [keySeedHandOver, findLinkHandOver],
  verticalPacks: [REAL_ESTATE],
  finishExample,
  tables: {
    indexed: {
      on_market: ['propertyRef', 'listingAgentRef'],
      buyer_need: ['buyerRef'],
      document: ['entityId'],
      property: ['ownerRef', 'address'],
      showing: ['listingId', 'showingDayId', 'buyerRef', 'buyerKey', 'buyerAgentRef'],
      offer: ['listingRef'],
      transaction: ['listingRef', 'propertyRef'],
    },
  },
  services: [
    provide(buyers, (app) => ({ _bzBuyers: (recordId) => _bzBuyers(app, recordId) })),
    provide(contactIndex, makeContactIndex),
    provide(listings, makeListings),
    provide(ownAgent, (app) => () => ownContact(app)),
    provide(homeAreas, makeHomeAreas),
    provide(listingAgents, makeListingAgents),
    provide(homesForSale, makeHomesForSale),
    provide(mapHomes, makeHomesOnMap),
    provide(market, makeMarket),
    provide(searches, makeSearches),
    provide(zoneStars, makeZoneStars),
    provide(personKeys, makePersonKeys),
    provide(places, makePlaces),
    provide(forDays, makeForDays),
    provide(sentHomes, makeSentHomes),
    provide(buyerPages, makeBuyerPages),
    provide(around, makeAround),
    provide(sales, makeSales),
    provide(_findHome, makeFindHome),
  ],
  routes: [
    ...answerMatches,
    ...answerPhotos,
    ...answerZones,
    ...answerFaq,
    ...answerInspections,
    ...answerIntake,
    answerMilestone,
    answerContract,
    answerManaged,
    answerReport,
    ...answerSellers,
    ...answerFind,
    ...answerTexts,
    ...startRoutes,
  ],
  // Stars, requests and ratings are kept by the key in a buyer's links.
  otherNames: (type, id, app) => (type === 'contact' && app.loadConfig().personKeySeed ? [app.use(personKeys)._zevirPersonKey(id)] : []),
  ownOfRow: ownOfListing,
  afterImport: joinImported,
  async afterTyped(type, record, app) {
    await joinTyped(type, record, app);
    await joinCouple(type, record, app);
  },
  mergedLists: ['faq', 'inspections', 'photoOrder', 'sellerThread', 'sellerDocs'],
  zones: zoneHooks,
  sharedAlong: homeOfListing,
  // Everybody on a page or along on a day.
  clients: (type, { id }, { store }) => (type === 'buyer_zone' || type === 'showing_day' ? store.getLinked(id) : []),
  // A home on offer is the whole office's to sell, whoever its seller is.
  leftOut: {
    on_market: { sellerRef: ['seller', 'sellerThread', 'sellerDocs', 'sellerUpdate', 'sellerUpdateAt', 'sellerPageUrl'] },
    property: { ownerRef: ['owner', 'ownerMail'] },
  },
  pageLinks: { buyer_zone: ['zoneUrl', 'zoneLinks'] },
  zoneStart: ({ entityType }, app) => (entityType === 'buyer_zone' ? _bzTemplate(app.loadConfig()).blocks : []),
  briefExtras: async (app) => ({
    newMatches: (await app.use(buyerPages)._bpBriefRows()).map(briefTile),
    findBuyers: await app.use(_findHome).rows(7),
    contractDates: await datesDue(app),
  }),
  dayEntries: datesOn,
  recordCalendar: contractCalendar,
  recordSteps: homeSteps,
  beforeWrite(write, app) {
    keepFirstPrice(write, app);
    leaveOldPlace(write);
    followAddress(write, app);
    keepOwnWord(write);
    placeOpenHouse(app, write);
    renameSearch(write);
  },
  onWrite(write, app) {
    app.use(buyerPages)._bpOnWrite(write);
    void followSale(app, write).catch((error: unknown) => app.log(`[homes] a contract was not followed: ${reasonOf(error)}`));
    void followOpenHouses(app, write).catch((error: unknown) =>
      app.log(`[homes] an open house did not follow its listing: ${reasonOf(error)}`),
    );
    void followSellerPage(app, write).catch((error: unknown) =>
      app.log(`[seller-zone] a listing still names a page that is down: ${reasonOf(error)}`),
    );
    void followReport(app, write).catch((error: unknown) =>
      app.log(`[inspection] a deleted report still stands on its home: ${reasonOf(error)}`),
    );
    void noteOnHome(app, write).catch((error: unknown) => app.log(`[homes] a sale was not noted on its home: ${reasonOf(error)}`));
  },
  // Who comes along on a day or is on a page decides what that page shows.
  onLink({ a, b }, { store, use }) {
    if ((['showing_day', 'buyer_zone'] as const).some((type) => store.findLeanIds(type, [a, b]).length))
      use(buyerPages)._bzSoon('who is on it');
  },
  mail: { onDraftSent: pageLeftByComposer },
  mailTokens: matchTokens,
  agentJobs: [findBuyer, quietBuyers, sellerUpdate],
  automationRecipes: homeRecipes,
  briefLines,
  factHolders: searchOf,
  ownTrade,
  aiTools: [buyerInterest],
  cardContracts: { realEstate: { aiContext: _reContextForAI } },
  ownSideFields: {
    on_market: ['lockboxCode', 'showingInstructions', 'commission', 'notes', 'faq', 'sdFeedback', 'sellerPageUrl', 'sellerUpdate'],
    buyer_need: ['motivation', 'timeline', 'notes'],
    buyer_zone: ['agentNote'],
    offer: ['terms', 'notes'],
    transaction: ['commission'],
  },
  start(app) {
    app.every('answers by text', 60_000, () => readReplies(app));
    app.every('answers to intake forms', intakeEveryMs, () => _ifSweep(app));
    app.every('the pages of sellers', sellersEveryMs, makeFollower(app));
    app.every('the take-down of seller pages', 30 * 60_000, () => _szTakeDownSweep(app));
    app.after('buyers by your link, first look', 55_000, () => lookAfterLink(app, 'boot'));
    app.every('buyers by your link', 3 * 60_000, () => lookAfterLink(app, 'timer'));
    app.after('what changed just before the app was closed', 90_000, () => {
      if (!app.store.count('buyer_need')) return;
      app.use(buyerPages)._bpSoon('since the last start');
      app.use(buyerPages)._bzSoon('since the last start');
    });
    app.after('renaming what goes by another word now', 3000, () => _hzWordsMigrate(app));
  },
};
