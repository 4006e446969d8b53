import { route, type Route } from '#core/shared/route.ts';
import type { Opportunity } from './opportunity.ts';

export const dealList: Route<{ all?: string }, { opps: Opportunity[] }> = route('GET', '/api/opportunities');
