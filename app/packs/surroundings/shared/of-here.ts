import { firstText } from '#book/records/shared/first-text.ts';
import { homeKey, mayBeSameTown } from '#packs/homes/shared/address-key.ts';
import type { LocalInsights, Property } from '#packs/homes/shared/home-records.ts';

export const addressOf = (home: Property): NonNullable<LocalInsights['of']> => ({
  address: firstText(home, 'address', 'name'),
  city: firstText(home, 'city'),
  zip: firstText(home, 'zip'),
});
/** Whether a home's reading is of where it stands; its address may have been corrected since. */
export function isOfHere(home: Property): boolean {
  const [read, now] = [home.localInsights?.of, addressOf(home)];
  return !read || (homeKey(read.address) === homeKey(now.address) && mayBeSameTown(read, now));
}
