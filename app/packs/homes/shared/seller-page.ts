/** The page that an agent publishes for the seller of a home. */
import { route, type Route } from '#core/shared/route.ts';

type Done<More = object> = { ok: true } & More;

/** What the agent may leave off the page; the home, its price and where the sale stands are always there. */
export const sellerParts = [
  ['showings', 'Showings'],
  ['feedback', 'What buyers said'],
  ['questions', 'Buyers’ questions'],
  ['nearby', 'What is asking nearby'],
  ['sold', 'What sold nearby'],
  ['docs', 'Documents'],
  ['thread', 'A note box to you'],
] as const;
export type SellerPart = (typeof sellerParts)[number][0];
export type ShownParts = { [Part in SellerPart]?: boolean };

/** By itself the page comes down on a day, when the home sells or leaves the market, or 30 days after that. */
export type TakeDownRule = 'never' | 'date' | 'sold' | 'sold30';
export interface TakeDown {
  when: TakeDownRule;
  /** `YYYY-MM-DD`, for `date`. */
  date: string;
}
export interface SellerPageSettings {
  /** The seller may answer buyers' questions. */
  canAnswer: boolean;
  /** The access code; empty for none. */
  password: string;
  /** The agent's note at the top. */
  update?: string;
  show?: ShownParts;
  takeDown?: TakeDown;
}
export interface SellerRoom {
  url?: string;
  publishedAt?: string;
  unpublishedAt?: string;
  activity?: number;
}
export const sellerPageStatus: Route<{ listingId: string }, Done<{ settings?: SellerPageSettings; room?: SellerRoom | null }>> = route(
  'GET',
  '/api/seller-zone/status',
);
export const saveSellerPage: Route<{ listingId: string } & Partial<Omit<SellerPageSettings, 'update'>>, Done> = route(
  'POST',
  '/api/seller-zone/settings',
);
export const noteToSeller: Route<{ listingId: string; text: string }, Done> = route('POST', '/api/seller-zone/update-note');
export const publishSellerPage: Route<{ listingId: string }, Done<{ url: string; publishedAt?: string }>> = route(
  'POST',
  '/api/seller-zone/publish',
);
export const unpublishSellerPage: Route<{ listingId: string }, Done> = route('POST', '/api/seller-zone/unpublish');
