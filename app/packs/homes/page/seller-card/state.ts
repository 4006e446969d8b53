import type { SellerDocument, SellerMessage, SellerPageSettings, SellerRoom } from '../../shared/seller-page.ts';

/** What one drawn card knows of a seller's page. */
export interface SellerCard {
  /** The listing. */
  id: string;
  room: SellerRoom | null;
  thread: SellerMessage[];
  docs: SellerDocument[];
  settings: Pick<SellerPageSettings, 'canAnswer' | 'password'>;
  /** The latest note to the seller, and when it was written. */
  note: string;
  noteAt: string;
  loading: boolean;
  /** Why nobody knows whether there is a page. */
  unread: string;
}
export const _szState: { [key: string]: SellerCard } = {};

/** What is typed or ticked and not saved yet; it outlives each redraw. */
export interface SellerDraft {
  note?: string | undefined;
  password?: string | undefined;
  docs?: string[] | undefined;
}
export const drafts: { [key: string]: SellerDraft } = {};
