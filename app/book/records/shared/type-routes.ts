import { route, type Route } from '#core/shared/route.ts';
import type { CardDesign } from './card-design.ts';
import type { NewNames } from './new-names.ts';
import type { Done } from './record-routes.ts';
import type { Capability, RelatedCard, TypeDefinition } from './type-definition.ts';

/** What the page of a new type's records starts with. */
export interface PageDefault {
  pageCards: string[];
  /** The ids of custom cards. */
  ccCards: string[];
  relatedCards: Omit<RelatedCard, 'id'>[];
}
export type Types = { [type: string]: TypeDefinition };

/** The types that users, packs and imports brought; the built-in ones are not among them. */
export const typeList: Route<object, Done & { types: Types; pageDefault?: PageDefault }> = route('GET', '/api/entity-types');

export interface TypeRequest {
  type: string;
  label?: string;
  labelSingular?: string;
  icon?: string;
  description?: string;
  fields?: string[];
  fieldTypes?: { [field: string]: string };
  matchKey?: string;
  /** Chosen by the type's name and description when absent. */
  capabilities?: Capability[];
  /** One that the type has already comes with its id. */
  relatedCards?: Partial<RelatedCard>[];
  /** The custom cards that the pages of a new type start with. */
  ccCards?: string[];
  /** The new names of fields, by the old ones: their values go along. */
  renamed?: NewNames;
  /** Changes the type of this name, which must be there; else a new one is made, which must not. */
  edit?: boolean;
}
export const saveType: Route<TypeRequest, Done & { typeDef: TypeDefinition }> = route('POST', '/api/entity-types');
/** Takes the type's records with it. */
export const removeType: Route<{ type: string }, Done & { recordsDeleted: number }> = route('DELETE', '/api/entity-types/:type');

export interface TypeFields {
  fields?: string[];
  hiddenFields?: string[];
  fieldTypes?: { [field: string]: string };
  relatedCards?: Partial<RelatedCard>[];
}
/** Each list that is sent takes the place of the stored one. */
export const saveTypeFields: Route<TypeFields & { type: string }, Done & { typeDef: TypeDefinition }> = route(
  'POST',
  '/api/entity-types/:type/fields',
);
/** Adds a field where it is missing. */
export const addTypeField: Route<{ type: string; field: string }, Done> = route('POST', '/api/entity-type/add-field');
/** Null goes back to the plain card. */
export const saveCardDesign: Route<{ type: string; cardLayout: unknown }, Done & { cardLayout: CardDesign | null }> = route(
  'POST',
  '/api/entity-types/:type/card-layout',
);
export const savePageDefault: Route<Partial<PageDefault>, Done> = route('POST', '/api/entity-page-default');
