import type { CardDesign } from '#book/records/shared/card-design.ts';

export const dialogId = 'clDesigner';

/** The card designer while it is open. */
export interface Designing {
  type: string;
  label: string;
  /** A built-in type, whose own card shows its core fields by itself. */
  core: boolean;
  L: CardDesign;
  /** Every field that may be placed. */
  fields: string[];
  fieldTypes: { readonly [field: string]: string };
}
declare module '#core/page/handlers.ts' {
  interface Handlers {
    _clS: Designing | null;
  }
}
Object.assign(window, { _clS: null });
