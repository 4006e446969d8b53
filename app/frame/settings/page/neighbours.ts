import type { ToCome } from '#core/page/to-come.ts';

/** What the settings read of other features. Each may be absent. */
interface Neighbours {
  /** The roles that the installed packs bring. */
  _packRoles: string[];
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
