import { keep, kept } from '#core/page/kept.ts';

const key = 'zovira_geo_focus';

/** The records that another screen handed to the map. */
export interface Focus {
  ids: string[];
  label: string;
  at: number;
  addr?: string;
  from?: string;
}

export function storedFocus(): Focus | null {
  try {
    const focus = JSON.parse(kept(key) ?? 'null') as Focus | null;
    return focus && Array.isArray(focus.ids) ? focus : null;
  } catch {
    return null;
  }
}

export function storeFocus(focus: Focus | null): void {
  keep(key, JSON.stringify(focus));
}
