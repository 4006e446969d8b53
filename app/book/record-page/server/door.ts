import { service, type Service } from '#core/server/feature.ts';
import type { LayoutEntry } from '../shared/layout.ts';
import type { ShippedPage } from '../shared/shipped-layouts.ts';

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

/** The arrangement of a type's pages, as long as the type lives. */
export interface RecordPages {
  /** Gives the records of a new type a page with these cards. */
  startWith(type: string, cards: readonly string[]): Promise<void>;
  /** Gives the records of a type this page, unless somebody arranged one. */
  arrange(type: string, layout: readonly LayoutEntry[]): Promise<void>;
  /** Adds a page to the records of a type that has pages already, unless it is there or the user has one of its cards elsewhere. */
  addPage(type: string, page: ShippedPage): Promise<void>;
  /** Takes such a page away again, unless the user has put other cards on it. */
  dropPage(type: string, page: ShippedPage): Promise<void>;
  /** Changes the cards of a type's pages, wherever these are arranged. */
  change(type: string, edit: (entry: LayoutEntry) => LayoutEntry): Promise<void>;
  /** Lets go of what was arranged for a type that is no more. */
  forget(type: string): Promise<void>;
}
export const recordPages: Service<RecordPages> = service('the pages of a record type');

/** Something that a reader did in a zone and that its e-mail series takes for interest. */
export type ZoneSignal = Record<'id' | 'name' | 'section' | 'at' | 'roomId' | 'zone' | 'entityId', string>;
/** What Needs doing asks of the zones' e-mail series; without a feature that provides it, it has no such rows. */
export interface ZoneSignals {
  /** The open ones, the newest first. */
  signals(): Promise<ZoneSignal[]>;
}
export const zoneSignals: Service<ZoneSignals> = service('the open signals of zones');
