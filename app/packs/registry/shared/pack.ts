import { route, type Route } from '#core/shared/route.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';

/** A record type as a pack brings it; each install gives the cards ids of its own. */
export interface PackType {
  type: string;
  label: string;
  labelSingular: string;
  icon: string;
  description: string;
  fields: string[];
  fieldTypes: { [field: string]: string };
  capabilities: string[];
  relatedCards: { label: string; targetType: string }[];
  cardLayout?: CardDesign;
}
/** Record types that make sense together, as one file. */
export interface Pack {
  id: string;
  label?: string;
  tagline?: string;
  types?: PackType[];
}
export interface LeftOut {
  type: string;
  why: string;
}

export interface PackRequest {
  id: string;
  label?: string;
  tagline?: string;
  /** Keys parted by commas; every type when empty. */
  types?: string;
}
/** Writes types of this install as a pack. */
export const exportPack: Route<PackRequest, { ok: true; pack: Pack; dropped: LeftOut[] }> = route('GET', '/api/verticals/export');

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
export const installPackFile: Route<{ pack: unknown }, Installed> = route('POST', '/api/verticals/install-json');
