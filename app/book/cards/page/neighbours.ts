import type { ToCome } from '#core/page/to-come.ts';

/** What suggestions call of other features. Each may be absent: what leads there is not suggested then. */
interface Neighbours {
  /** Reads a text for facts about a record, and lets the user tick what to keep. */
  _zvEnrichScan(text: string, recordId: string, source: string): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
