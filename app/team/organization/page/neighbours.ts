import type { Html } from '#core/page/html.ts';
import type { ToCome } from '#core/page/to-come.ts';

/** What the organization's screens call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** A control of a member's row. */
  _ldBtn(installId: string, name: string): Html | '';
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
