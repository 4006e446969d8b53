import type { Html } from '#core/page/html.ts';

/** What the cards of deals call of other features. Each may be absent: what leads there is left out then. */
interface Neighbours {
  /** Adds a deal through a shared view. */
  _roomAddOpp(roomId: string): unknown;
  _scorePill(label: string, grade: string | null | undefined, score?: number | null): Html | '';
  _oppStatusLabel(score?: number | null, stage?: string | null): string;
  /** The markup and the name of the deal report on screen. */
  _zvOppReportHtml: string;
  _zvOppReportName: string;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;
