import type { HomeCard } from './home-card.ts';

/** What a page tells of a home that was seen, whether or not it is among those that the page shows. */
export type SeenHome = Pick<
  HomeCard,
  'id' | 'town' | 'sub' | 'price' | 'priceNum' | 'annualTax' | 'taxRate' | 'taxSource' | 'state' | 'hoaMonthly' | 'status' | 'faq'
>;

/** A day on which a household saw homes, with what its own people thought of them. */
export interface PastDay {
  /** Empty for showings that belong to no day. */
  id: string;
  date: string;
  name: string;
  /** The day in words. */
  summary: string;
  /** Those words were written before the latest answers; the next publish writes them anew. */
  isOld?: true;
  stops: {
    key: string;
    at: string;
    label: string;
    sub: string;
    home?: SeenHome;
    said: { who: string; answers: [question: string, answer: string][]; note: string }[];
  }[];
}
declare module '#zones/hub/shared/payload.ts' {
  interface ZonePayload {
    pastDays?: PastDay[];
  }
}
