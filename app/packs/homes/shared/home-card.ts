import type { Fit, HomeQuestion } from './home-records.ts';
import type { PublicFeedback } from './listing.ts';

export interface HomeDocument {
  id: string;
  label: string;
  kind: string;
  when: string;
  text?: string;
  more?: boolean;
}

/** An inspection as a home's page shows it. */
export interface HomeInspection {
  kind?: string;
  when?: string;
  who?: string;
  result?: string;
  note?: string;
}

/** A home as the people on a Rudi Zadu see it. Nothing in it is private to seller or agent. */
export interface HomeCard {
  /** The listing's. */
  id: string;
  /** Its street address. */
  label: string;
  /** As a data address until it is published. */
  photo?: string;
  photos?: string[];
  /** The documents that `photos` were made from, in the same order. */
  photoIds?: string[];
  hero?: string;
  price: string;
  priceNum: number;
  status: string;
  /** Rooms, size and type in one line. */
  sub: string;
  /** Days on the market. */
  dom?: number;
  town: string;
  state: string;
  annualTax?: number;
  /** In percent of the price, where the tax itself is not on file. */
  taxRate?: number;
  taxSource?: 'record' | 'state';
  hoaMonthly?: number;
  description?: string;
  facts: [label: string, value: string][];
  faq: Pick<HomeQuestion, 'q' | 'a'>[];
  docRows: HomeDocument[];
  feedback?: PublicFeedback;
  insp?: HomeInspection[];
  /** What is around the home, and a buyer's read of it, as HTML of our own. */
  insights?: string;
  marketRead?: { headline?: string; at?: string; html?: string };
  site?: string;

  /** How it fits the people on the page, and whom. */
  fit?: Fit;
  score?: number;
  why?: string[];
  forWho?: string[];
  /** What those who saw it thought, from 0 to 1, and how many they are. */
  ratedScore?: number;
  ratedBy?: number;
  /** When it came onto the page as a new match. */
  newAt?: string;
}

/** The same for two cards that show a buyer the same; pictures and drawn HTML count without their content. */
export function _bzCardSig(card: HomeCard | null | undefined): string {
  if (!card) return '';
  const {
    price,
    status,
    sub,
    dom,
    photoIds = [],
    photo,
    insights = '',
    marketRead = {},
    faq,
    docRows,
    hero = '',
    feedback,
    insp,
    facts,
    label,
    description = '',
    annualTax = 0,
    hoaMonthly = 0,
  } = card;
  return JSON.stringify([
    label,
    description,
    annualTax,
    hoaMonthly,
    price,
    status,
    sub,
    dom,
    photoIds.join(),
    Boolean(photo),
    insights.length,
    marketRead.headline ?? '',
    marketRead.at ?? '',
    marketRead.html?.length ?? 0,
    // An answer that changes is news, also where the number of questions stays.
    faq?.map(({ q, a }) => `${q?.length}.${a?.length}`),
    // A file may be replaced by a newer one, and is read after it was filed.
    docRows?.map((row) => `${row.id}.${row.text?.length ?? 0}`),
    hero.length,
    feedback ? [feedback.n, feedback.notes?.length, JSON.stringify(feedback.cells ?? [])] : null,
    insp ?? null,
    facts ?? null,
  ]);
}
