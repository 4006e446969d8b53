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
  /** Why it may still open, although it was taken down. */
  stillOpen?: string;
  activity?: number;
}
/** Whether a seller can open the page. */
export const isSellerPageUp = (room: SellerRoom | null | undefined): boolean =>
  Boolean(room?.url) && (!room?.unpublishedAt || Boolean(room.stillOpen));

/** One message between the seller and the agent. */
export interface SellerMessage {
  from: 'seller' | 'agent';
  text: string;
  at: string;
}
/** What a listing keeps of its seller's page. */
export interface SellerFields {
  sellerThread?: SellerMessage[];
  /** The documents that the page carries, in the agent's order. */
  sellerDocs?: string[];
  sellerPagePassword?: string;
  /** Of the page that is live; colleagues read it too, and publish no second one. */
  sellerPageUrl?: string;
  sellerCanAnswer?: boolean;
  sellerUpdate?: string;
  sellerUpdateAt?: string;
  sellerShow?: ShownParts;
  sellerTakeDown?: TakeDown;
}
/** A file that the agent may put on the page. */
export interface SellerDocument {
  id: string;
  name: string;
  /** Empty for a kind that the page can't open. */
  mime: string;
  size: number;
  at: string;
  from: 'listing' | 'home';
  shared: boolean;
  ok: boolean;
}

export const sellerPageStatus: Route<
  { listingId: string },
  Done<{ settings?: SellerPageSettings; room?: SellerRoom | null; thread?: SellerMessage[] }>
> = route('GET', '/api/seller-zone/status');
export const saveSellerPage: Route<
  { listingId: string } & Partial<Omit<SellerPageSettings, 'update'>>,
  Done<{ canAnswer: boolean; password: string; republished: boolean }>
> = route('POST', '/api/seller-zone/settings');
export const noteToSeller: Route<{ listingId: string; text: string }, Done<{ thread: SellerMessage[]; live: boolean }>> = route(
  'POST',
  '/api/seller-zone/update-note',
);
export const publishSellerPage: Route<{ listingId: string }, Done<{ url: string; publishedAt?: string }>> = route(
  'POST',
  '/api/seller-zone/publish',
);
export const unpublishSellerPage: Route<{ listingId: string }, Done> = route('POST', '/api/seller-zone/unpublish');
export const sellerDocuments: Route<{ listingId: string }, Done<{ rows: SellerDocument[] }>> = route('GET', '/api/seller-zone/docs');
/** `picked` were asked for, and `shared` of them are on the live page. */
export const shareSellerDocuments: Route<
  { listingId: string; ids: string[] },
  Done<{ rows: SellerDocument[]; live: boolean; picked: number; shared: number }>
> = route('POST', '/api/seller-zone/docs');
/** The week in a mail, from what the page shows. */
export const sellerWeekly: Route<{ listingId: string }, Done<{ subject: string; text: string; html: string }>> = route(
  'POST',
  '/api/seller-zone/weekly',
);
