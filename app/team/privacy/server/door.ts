import type { App } from '#core/server/app.ts';
import type { Verdict } from '../shared/privacy.ts';

/** Rows that a person was taken out of, or that went with the person. */
export interface ChangedRow {
  table: string;
  id: string;
  verdict: Verdict;
}
/** Whom an erase was about, for what holds them outside the book's rows. */
export interface ErasedPerson {
  emails: ReadonlySet<string>;
  /** Those by which a text may call them. */
  names: readonly string[];
  /** The text without the addresses and names. */
  without(text: string): string;
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** Clears what the feature derived from rows that a person was erased from, and what it keeps of them elsewhere; the rows are changed already. */
    afterErase?(app: App, rows: readonly ChangedRow[], person: ErasedPerson): unknown;
    /** The titles of the feature's published pages that name somebody, for the user to publish anew; `names` tells it of what stands there. */
    pagesNaming?(names: (shown: object) => boolean, app: App): string[] | Promise<string[]>;
  }
}
