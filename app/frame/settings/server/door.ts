import type { App } from '#core/server/app.ts';

/** A feature's part in a wipe, which empties tables at one stroke and so calls no write hook. */
export interface Wiping {
  /** By a table that is wiped, those of the feature that only make sense with it. */
  along?: Record<string, string[]>;
  /** Ends what others do by the rows of these tables, while it is known. */
  before?(app: App, tables: string[]): unknown;
  /** Clears what the feature keeps of the emptied tables elsewhere: indexes, files, marks. */
  after?(app: App, tables: string[]): unknown;
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    wiping?: Wiping;
  }
}
