import type { ToCome } from '#core/page/to-come.ts';

interface Neighbours {
  /** The zone that is open in the builder. */
  _roomState: { entityType?: string; entityId?: string } | null;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
