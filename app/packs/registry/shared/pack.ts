import { route, type Route } from '#core/shared/route.ts';
import type { PromptTemplate } from '#ai/mcp/shared/library.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import type { ColumnConfig } from '#book/records/shared/columns.ts';
import type { PackStart } from '#day/start/shared/home.ts';
import type { LayoutEntry } from '#book/record-page/shared/layout.ts';
import type { ShippedPage } from '#book/record-page/shared/shipped-layouts.ts';

/** A record type as a pack brings it; each install gives the cards ids of its own. */
export interface PackType {
  type: string;
  label: string;
  labelSingular: string;
  icon?: string;
  description?: string;
  fields?: string[];
  fieldTypes?: { [field: string]: string };
  capabilities?: string[];
  relatedCards?: { label: string; targetType: string }[];
  cardLayout?: CardDesign;
  /** Its records are places. */
  isPlace?: boolean;
  /** What the pack's own code keeps there; no card of fields lists it. */
  hiddenFields?: string[];
  /** The words of a type that is an event, merged into an installed type word by word. */
  eventWords?: { [word: string]: string };
}

/** A type that is set up before the pack's own, so that cards which point at it fill. */
export interface Bundled {
  type: string;
  label: string;
  icon: string;
  /** Why the pack brings it. */
  why?: string;
}
export interface PackPrompt {
  name: string;
  prompt: string;
  /** Offered on contact pages unless this is false. */
  showOnContact?: boolean;
  webSearch?: boolean;
}
/** A record of the worked example. A field that points at another one holds its name; `today-3` stands for that day. */
export interface SampleRow {
  name: string;
  [field: string]: unknown;
}

/** Where a highlighted text can be saved among the pack's records. */
export interface PackClip {
  key: string;
  label?: string;
  icon?: string;
  /** The types whose records are offered. */
  types: string[];
  /** The field to which the text is added. */
  field: string;
  title?: string;
  empty?: string;
}
/** The record that stands for an address, and one that may be made with it and joined to it. */
export interface PackPlace {
  place: { type: string; label: string; fields?: { [part: string]: string } };
  engage?: { type: string; label: string; ref?: string; fields?: { [part: string]: string } };
}

/** What a line of work needs: record types that make sense together, their pages, and an example. */
export interface Pack {
  id: string;
  label?: string;
  icon?: string;
  tagline?: string;
  description?: string;
  /** Types of the app that the pack works with. */
  usesBuiltIn?: string[];
  bundled?: Bundled[];
  types?: PackType[];
  /** Ready-made types that the pack wants switched on. */
  presets?: string[];
  pageLayouts?: { [type: string]: LayoutEntry[] };
  /** A page that the records of a type of the app get beside those that they have. */
  addedPages?: { [type: string]: ShippedPage };
  dashboard?: { [part: string]: unknown };
  columns?: { [type: string]: Omit<ColumnConfig, 'id'> };
  prompts?: PackPrompt[];
  /** For an assistant outside the app, which works with its tools. */
  assistantPrompts?: PromptTemplate[];
  sample?: { [type: string]: SampleRow[] };
  /** A type with a field that names a record of the same type as the field, or `field:type` where the two differ. */
  sampleLinks?: [type: string, link: string][];
  /** Roles that the user may have in this line of work. */
  roles?: string[];
  clips?: PackClip[];
  places?: PackPlace;
  /** Cards of record pages that have no use in this line of work. */
  hides?: string[];
  /** What the start page offers. */
  start?: PackStart;
}

export interface TypeSummary extends Required<Pick<PackType, 'type' | 'label' | 'labelSingular' | 'icon' | 'description' | 'fields'>> {
  /** The types that its cards list. */
  links: string[];
  /** Its records have a card of their own design. */
  designed: boolean;
}
export interface PackSummary {
  id: string;
  label: string;
  icon: string;
  tagline: string;
  description: string;
  usesBuiltIn: string[];
  bundled: Required<Bundled>[];
  types: TypeSummary[];
  hasSample: boolean;
  presets: string[];
  arranges: { pages: number; dashboard: boolean; columns: number };
  /** Of a pack that brings no types but switches a page of the app on. */
  feature?: string;
}

export interface Extension {
  type: string;
  fields: string[];
  /** The types that new related cards list. */
  cards: string[];
  fieldTypes: string[];
  layout: boolean;
  caps: string[];
}
/** What installing a pack would do here. */
export interface PackPlan {
  add: string[];
  extend: Extension[];
  ready: string[];
  bundled: { type: string; label: string; have: boolean }[];
  /** How many types here came with this pack. */
  owned: number;
}
export interface PackRow extends PackSummary {
  plan: Pick<PackPlan, 'add' | 'extend' | 'ready'>;
  /** All that it brings is here. */
  installed: boolean;
  /** The user works in it, be it without some of its types. */
  inUse?: boolean;
}
/** The packs, in the order in which they are offered. */
export const packList: Route<object, { ok: true; packs: PackRow[] }> = route('GET', '/api/verticals');

export interface LeftOut {
  type: string;
  why: string;
}
export interface Installed {
  ok: true;
  /** The pack's id. */
  pack: string;
  label: string;
  /** The types that are new here, and those that gained something. */
  created: string[];
  extended: string[];
  dropped: LeftOut[];
}
export interface PackInstalled extends Installed {
  bundledCreated: string[];
  feature?: string;
  /** The related cards that wait for a type which was not chosen. */
  prunedLinks?: { type: string; label: string; targetType: string }[];
  /** The records of the example that were made. */
  seeded?: number;
}
export interface InstallRequest {
  id: string;
  /** Keys of the pack's types; all of them when empty. */
  types?: string[];
  /** Brings the worked example too. */
  sample?: boolean;
}
export const installPack: Route<InstallRequest, PackInstalled> = route('POST', '/api/verticals/install');

export interface PackRequest {
  id: string;
  label?: string;
  tagline?: string;
  /** Keys parted by commas; every type when empty. */
  types?: string;
}
/** Writes types of this install as a pack. */
export const exportPack: Route<PackRequest, { ok: true; pack: Pack; dropped: LeftOut[] }> = route('GET', '/api/verticals/export');
export const installPackFile: Route<{ pack: unknown }, Installed> = route('POST', '/api/verticals/install-json');

/** What the installed packs add to the page. */
export interface PackWords {
  packs: string[];
  roles: string[];
  skills: (Required<PackPrompt> & { key: string })[];
  clips: PackClip[];
  places: PackPlace[];
  hides: string[];
  /** What the packs that are a page of the app have switched on. */
  pages: string[];
  /** The packs that could be installed, with the words of their line of work. */
  offers: { id: string; label: string; also: string }[];
}
export const packWords: Route<object, { ok: true } & PackWords> = route('GET', '/api/verticals/words');

declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** Packs that this install works in were renewed and have something to add to it. */
    packs_renewed: { packs: { id: string; label: string; adds: number }[] };
  }
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    statPackReads: { [month: string]: { [task: string]: number } };
    packSyncAt: string;
    /** The prompts that packs have put into the library, each as its pack's id, a colon and its name. */
    packPromptsGiven: string[];
    /** What packs have given their record types, each as the type, a colon and the capability. */
    packCapabilitiesGiven: string[];
    /** The maker's public key (Ed25519, PEM): packs from the website are used only where it fits their signature. */
    packSigningKey: string;
  }
}
