// What the page of a home buyer's household holds beside what every zone has.
import type { AgentCard } from './buyer-zone.ts';
import type { HomeCard } from './home-card.ts';
import type { ProcessStep } from './zone-content.ts';

/** A town or a neighborhood as buyers read of it. */
export interface AreaOnPage {
  id: string;
  name: string;
  hero?: string;
  /** The documents that the pictures were made from. */
  heroKey?: string;
  /** Whose picture it is, in the words that must stand beside it. */
  credit?: string;
  more?: { src: string; credit: string }[];
  parts: [label: string, text: string][];
}

export interface HomesPayload {
  /** The agent's own homes, and those that fit the people on the page. */
  listings?: HomeCard[];
  fits?: HomeCard[];
  areas?: AreaOnPage[];
  steps?: ProcessStep[];
  /** The key of the step at which they are. */
  stage?: string;
  agent?: AgentCard;
  /** Who is told when somebody asks to see a home. */
  requestTo?: string[];
}
declare module '#zones/hub/shared/payload.ts' {
  interface ZonePayload extends HomesPayload {}
}

/** What the people on a page did with its homes, each by the names of those who did. */
export interface HomeMarks {
  [listingId: string]: { starred: string[]; asked: string[]; iStarred?: true; iAsked?: true; iHid?: true };
}
declare module '#zones/hub/shared/operations.ts' {
  interface RoomState {
    homeMarks?: HomeMarks;
  }
}
