import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import type { Pack, PackInstalled, PackSummary } from '../shared/pack.ts';

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** The packs that the feature brings. */
    verticalPacks?: Pack[];
    /** Adds to the worked example of this pack what names alone can't tell; called each time that it is written. */
    finishExample?(packId: string, app: App): Promise<void>;
    /** A page of the app that is switched on as packs are. */
    featurePacks?: FeaturePack[];
    /** Gives a record of an event type what those read who show events, with `evBaked` set. */
    bakeEvent?(record: AnyRecord, definition: TypeDefinition, app: App): AnyRecord;
  }
}

export interface FeaturePack extends Pick<PackSummary, 'id' | 'label' | 'icon' | 'tagline' | 'description'> {
  /** The page that it switches on. */
  feature: string;
  isOn(app: App): boolean;
  turnOn(app: App): Promise<void>;
}

/** What a pack from the maker's website brought beside its types. */
export interface LoadedPack {
  version: string;
  catalogs: { [name: string]: unknown };
  cards: unknown[];
  at: string;
  mcpPrompts: {
    name: string;
    description?: string;
    arguments?: { name: string; description: string; required: boolean }[];
    template: string;
  }[];
}

export interface Packs {
  /** Those that came with the app, by id, in the order in which they are offered. */
  VERTICAL_PACKS: ReadonlyMap<string, Pack>;
  listPacks(): PackSummary[];
  /** The pack as it stands now: a newer one from the maker's website counts before the app's own. */
  getPack(id: unknown): Pack | undefined;
  /** Anything but an object lets the app's own pack answer again. */
  setPackOverride(id: unknown, pack: unknown): void;
  /** Those whose types are all here. */
  _packsInstalledIds(): string[];
  /** The lines of work that count here: the one chosen at the first start, and those of which types were installed. */
  inUse(): string[];
  /** The packs from the website that stand in now. */
  loaded: ReadonlyMap<string, LoadedPack>;
  install(pack: Pack, choice?: { types?: readonly string[]; sample?: boolean }): Promise<PackInstalled>;
}
export const packs: Service<Packs> = service('industry packs');

export interface PackRead {
  ok: boolean;
  text?: string;
  error?: string;
  model?: string;
}
export interface PackReads {
  /** Has the maker's AI read what a pack's feature gathered. Never throws. */
  _packRead(task: string, mode: string, receipts: unknown, maxTokens: number): Promise<PackRead>;
  /** Counts a reading for the month; never fails its caller. */
  _packStat(task: string): Promise<void>;
}
export const packReads: Service<PackReads> = service('readings for packs');

export interface EventTypes {
  /** The types whose records are events, beside the app's own. */
  ZV_EVENT_CAP_TYPES: ReadonlySet<string>;
  _evCapRefresh(): ReadonlySet<string>;
  /** The type's definition where it is one of them. */
  _evCapDef(type: string): TypeDefinition | undefined;
}
export const eventTypes: Service<EventTypes> = service('types that are events');
