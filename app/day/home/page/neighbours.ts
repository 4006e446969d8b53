import type { ToCome } from '#core/page/to-come.ts';

/** What a feature offers for the home page; `panel` is its form for a side panel. */
export interface CatalogEntry {
  label: string;
  icon?: string;
  panel?: { kind: string; nav?: string; label?: string; icon?: string };
}

/** What the home page calls of features that may be absent: the step is left out then. */
interface Neighbours {
  _dashLoadSlots(): unknown;
  _zvSignalsInit(): unknown;
  /** There when sharing is. */
  _chatBadgeRefresh(): unknown;
  _briefOpen(): unknown;
  _wrapOpen(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

/** A hook that each feature chains onto the one before. */
export function extraEntries(): CatalogEntry[] {
  return (window as { _dashCatalogExtra?(): CatalogEntry[] })._dashCatalogExtra?.() ?? [];
}
