import type { PublicFeedback } from './listing.ts';
import type { SellerMessage } from './seller-page.ts';

/** One step of a sale, as its seller reads it. */
export interface SaleStep {
  key: string;
  label: string;
  date: string;
  state: 'done' | 'waived' | 'now' | 'next';
  detail: string;
  /** What happens there. */
  what: string;
}
export interface NearbyHome {
  address: string;
  price: string;
  sub: string;
}
/** What the seller of a home reads of it. A part that is switched off is not in it at all. */
export interface SellerContent {
  /** When it was made. */
  at: string;
  home: { address: string; town: string; price: string; status: string };
  agent: string;
  steps: SaleStep[];
  /** Once the home is under contract. */
  deal?: { salePrice: number; closingDate: string; closesIn?: number };
  note?: { text: string; at: string };
  /** Of each showing its day, and how many people said something of the home. */
  showings?: { date: string; answers: number }[];
  /** When buyers come next; `at` is `HH:MM`, or empty. */
  coming?: { date: string; at: string }[];
  /** The latest first; `came` is absent until the day is over. */
  openHouses?: { date: string; time: string; came?: number }[];
  feedback?: PublicFeedback;
  questions?: { key: string; q: string; a: string; at: string }[];
  canAnswer?: boolean;
  nearby?: NearbyHome[];
  sold?: NearbyHome[];
  docs?: { h: string; name: string; mime: string; bytes: number; at: string }[];
  thread?: SellerMessage[];
}
declare module '#zones/hub/shared/payload.ts' {
  interface ZonePayload {
    seller?: SellerContent;
  }
}
