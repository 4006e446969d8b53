import { service, type Service } from '#core/server/feature.ts';
import type { Audience } from '../shared/zone-defaults.ts';

export interface ZoneDefaults {
  /** The ids of the organization's resources that reach a zone's Documents or its chat. */
  forZone(zone: Audience, which: 'show' | 'ask'): string[];
  hiddenPrompts(zone: Audience): string[];
}
export const zoneDefaults: Service<ZoneDefaults> = service('the defaults of zones');
