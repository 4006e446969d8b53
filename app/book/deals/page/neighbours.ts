import type { Html } from '#core/page/html.ts';
import type { ToCome } from '#core/page/to-come.ts';

/** What the cards of deals call of other features. Each may be absent: what leads there is left out then. */
interface Neighbours {
  /** Draws what `/api/lead-funnel` answers. */
  _renderLeadFunnel(funnel: object): Html | string;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
