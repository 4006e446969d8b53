import { route, type Route } from '#core/shared/route.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** What the organization sells, in its own words. */
    productInfo: string;
    /** The same as the seller describes it for the AI that drafts their zones. */
    zoneProductProfile: string;
  }
}

/** What the builder asks of the AI; without a `mode`, the text of one block. */
export interface FillRequest {
  mode?: string;
  entityType?: string;
  entityId: string;
  /** Whom the block speaks to, and what it is about. */
  role?: string;
  topic?: string;
  /** What the seller sells, in their words. */
  productProfile?: string;
  /** Of `suggest`: a block for each. */
  roles?: { name: string; role: string }[];
}
export interface SuggestedBlock {
  title?: string;
  text?: string;
  role?: string;
  forName?: string;
}
export const aiFill: Route<FillRequest, { ok: true; text?: string; blocks?: SuggestedBlock[] }> = route('POST', '/api/room/ai-fill');
