import type { Html } from '#core/page/html.ts';
import type { ToCome } from '#core/page/to-come.ts';
import type { AnyRecord } from '#core/shared/records.ts';

/** What the Deep Dive calls of other features. Each may be absent: what leads there is left out then. */
interface Neighbours {
  /** The scores of an account as chips. */
  _zvAccountHeaderChips(id: string, name: string, record: Partial<AnyRecord>, type: string): Promise<Html | string>;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
