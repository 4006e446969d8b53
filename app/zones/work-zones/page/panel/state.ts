// The one Work Zone that is open, and what other features draw into its page.
import type { Html } from '#core/page/html.ts';
import type { OpenZone } from '../../shared/routes.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';

export const state: { open?: OpenZone } = {};

export interface PanelPart {
  /** A card at the side, drawn once for each zone; `drawn` fills it. */
  card?(zoneId: string): Html;
  /** Beside each account of the list. */
  account?(cid: string, open: OpenZone): Html | '';
  /** Called once the page stands. */
  drawn?(open: OpenZone): unknown;
}
export const parts: PanelPart[] = [];

/** Adds to the page of every Work Zone. */
export function addToWorkZone(part: PanelPart): void {
  parts.push(part);
}

export function readerName({ zone }: Pick<OpenZone, 'zone'>): string {
  return firstNameOf(zone.name ?? '') || zone.email;
}
