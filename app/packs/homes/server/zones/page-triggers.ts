// Which writes change what the buyers' pages show.
import type { Write } from '#core/server/store.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { _bnCriteria, BN_NUM } from '../../shared/criteria.ts';
import { isOnMarket } from '../../shared/listing.ts';
import { isPhoto } from '../../shared/photos.ts';
import { isSearching } from '../matching/searches.ts';
import { _bzDocPrivate } from './documents.ts';

/** What waits to be done for all pages, each with its reason: make them anew, look for new matches, count what fits. */
export interface DueWork {
  refresh?: string;
  sweep?: string;
  bake?: string;
}

const homeFacts = 'address city beds baths sqft lotSize yearBuilt propertyType garage schoolDistrict hoaFee annualTax photoOrder';
const listingFacts = 'listingStatus status faq photoOrder description sdFeedback property propertyRef listingAgentRef listDate siteUrl';
const asText = (value: unknown): string => JSON.stringify(value ?? '');
/** What the number of searches that fit a home depends on. */
const wishesOf = (need: object): string => JSON.stringify([isSearching(need), _bnCriteria(need)]);
const priceOf = (listing: object): number => BN_NUM(firstText(listing, 'listPrice', 'price'));

/** Whether a write only kept the large picture that a page was made with. */
function onlyHero(next: Fields, before: Fields): boolean {
  const rest = (record: Fields): string =>
    JSON.stringify(Object.entries(record).filter(([field]) => !/^(?:zoneHero|updatedAt|updatedByInstallId)$/.test(field)));
  return rest(next) === rest(before);
}

/** `isOffered` tells whether the homes on offer are of a type. */
export function workAfter({ action, table, record, previous }: Write, isOffered: (type: string) => boolean): DueWork {
  const next: Fields = record;
  const before: Fields | undefined = previous;
  const name = firstText(record, 'name', 'id');
  const changed = (...fields: string[]): boolean => fields.some((field) => asText(next[field]) !== asText(before?.[field]));

  switch (table) {
    case 'area':
      return before && onlyHero(next, before) ? {} : { refresh: `area ${name}` };
    case 'showing_day':
      return before && !changed('date', 'status', 'stops', 'breaks') ? {} : { refresh: `showing day ${name}` };
    case 'showing':
      return { refresh: `what was said of a home ${name}` };
    case 'buyer_need': {
      // Whoever can spend less by now, or has bought, is shown other homes.
      if (!before || wishesOf(record) !== wishesOf(before)) return { bake: `a change of ${name}`, refresh: `buyer profile ${name}` };
      return changed('areas') ? { refresh: `buyer profile areas ${name}` } : {};
    }
    case 'buyer_zone':
      return before && changed('starredHomes', 'requestedHomes') ? { bake: `stars on ${name}` } : {};
    case 'document': {
      const [type, id] = [text(next['entityType']), text(next['entityId'])];
      const isOfHome = type === 'area' || type === 'property' || isOffered(type);
      const isShown = isOfHome && [next, before ?? {}].some((file) => isPhoto(file) || !_bzDocPrivate(file));
      return isShown ? { refresh: `${isPhoto(next) ? 'photo' : 'document'} on ${type} ${id}` } : {};
    }
    case 'property':
      return before && changed(...homeFacts.split(' ')) ? { refresh: `property ${firstText(record, 'address', 'id')}` } : {};
    default:
      return isOffered(table) ? workAfterListing() : {};
  }

  function workAfterListing(): DueWork {
    // A home that was deleted must not stay on anybody's page.
    if (action === 'delete') return { sweep: `listing removed ${name}`, refresh: `listing removed ${name}` };
    // One of the user's own stands on every page, whomever it fits.
    if (!before) return isOnMarket(record) ? { sweep: `new listing ${name}`, refresh: `new listing ${name}` } : {};
    const price = priceOf(record);
    const isOtherPrice = price !== 0 && price !== priceOf(before);
    // What a search found names each home's price and status, and no home that is gone.
    const wasOffered = isOnMarket(record) || isOnMarket(before);
    const reason = `listing changed ${name}`;
    return {
      ...(wasOffered && (isOtherPrice || changed('listingStatus', 'status')) && { sweep: reason }),
      ...((isOtherPrice || changed(...listingFacts.split(' '))) && { refresh: reason }),
    };
  }
}
