import { route, type Route } from '#core/shared/route.ts';
import type { Capability, RelatedCard } from '#book/records/shared/type-definition.ts';

/** A record type as an AI proposes it; nothing is stored. */
export interface TypeDraft {
  type: string;
  label: string;
  labelSingular: string;
  icon: string;
  description: string;
  fields: string[];
  capabilities: Capability[];
  relatedCards: Omit<RelatedCard, 'id'>[];
}
export const draftType: Route<{ description: string }, { ok: true; def: TypeDraft }> = route('POST', '/api/ai/draft-entity');
