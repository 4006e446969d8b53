import { isRefType } from './ref-routes.ts';
import type { TypeDefinition } from './type-definition.ts';

/** A field that names an agent, and on which side of the table that agent sits. */
export interface CarriedField {
  key: string;
  /** `carries`: a listing that the agent holds. `brought`: the agent came with a buyer. `other`: an agent on what is no place. */
  side: 'carries' | 'brought' | 'other';
}

/** The agents that records of a type name. A type that carries one is a type of listings. */
export function carriedFields({ fieldTypes = {}, isPlace }: Pick<TypeDefinition, 'fieldTypes' | 'isPlace'>): CarriedField[] {
  return Object.entries(fieldTypes)
    .filter(([key, type]) => isRefType(type) && /agent/i.test(key))
    .map(([key]) => ({ key, side: /buyer/i.test(key) ? 'brought' : isPlace ? 'carries' : 'other' }));
}
export function isCarried(definition: Pick<TypeDefinition, 'fieldTypes' | 'isPlace'>): boolean {
  return carriedFields(definition).some(({ side }) => side === 'carries');
}
