import { shownPanel } from '#core/page/panels.ts';
import type { ZoneRow } from '#zones/hub/shared/zone.ts';

/** A page of another feature that lists some of the zones, with the rows of the Zones card. */
export interface ZonePage {
  panel: string;
  /** The id of the element in which it lists them. */
  mount: string;
  draw(): void;
  reload(): Promise<void>;
  /** Deletes a zone with the record behind it; nothing where the page alone is to go. */
  remove(zone: ZoneRow, name: string): Promise<void> | undefined;
}
const pages: ZonePage[] = [];

export function _saZonesAlsoOn(page: ZonePage): void {
  pages.push(page);
}

const isDrawn = ({ mount }: ZonePage): boolean => document.getElementById(mount) !== null;
export const otherListShown = (): ZonePage | undefined => pages.find((page) => page.panel === shownPanel() && isDrawn(page));
export const isAnyListDrawn = (): boolean => document.getElementById('saProspectRooms') !== null || pages.some(isDrawn);
