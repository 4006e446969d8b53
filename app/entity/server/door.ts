import { service, type Service } from '#core/server/feature.ts';

export interface Applied {
  layouts: string[];
  replaced: string[];
  columns: string[];
  skipped: string[];
}
/** The record pages and columns that the product ships for events and lists, whichever pack brought them. */
export interface CoreLayouts {
  haveType(type: string): boolean;
  /** Gives the types that lack a page or columns the shipped ones; to be called after a pack was installed. */
  apply(): Promise<Applied>;
  /** Makes a pack that carries one of these pages carry the present one; gives the same pack. */
  overlayPack<Pack>(pack: Pack): Pack;
}
export const coreLayouts: Service<CoreLayouts> = service('shipped record pages');
