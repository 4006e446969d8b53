import { service, type Service } from '#core/server/feature.ts';
import type { PricingRequest } from '../shared/routes.ts';

/** The pricing requests that wait for the seller, the newest first; those of one record's zones, or all. */
export type OpenRequests = (entityId?: string) => Promise<PricingRequest[]>;
export const quoteRequests: Service<OpenRequests> = service('the open pricing requests');
