import type { SellerFields, SellerMessage } from '../../shared/seller-page.ts';

const [longestMessage, mostMessages] = [4000, 200];

export const _szThreadOf = ({ sellerThread }: SellerFields): SellerMessage[] => (Array.isArray(sellerThread) ? sellerThread : []);

/** Adds a message in place; storing the listing is the caller's. False for one that is empty or there already. */
export function _szThreadAdd(listing: SellerFields, from: string, said: string, at: string = new Date().toISOString()): boolean {
  const message: SellerMessage = { from: from === 'seller' ? 'seller' : 'agent', text: said.trim().slice(0, longestMessage), at };
  const thread = _szThreadOf(listing);
  const isThere = thread.some((one) => one.from === message.from && one.at === at && one.text === message.text);
  if (!message.text || isThere) return false;
  listing.sellerThread = [...thread, message].toSorted((a, b) => a.at.localeCompare(b.at)).slice(-mostMessages);
  return true;
}
