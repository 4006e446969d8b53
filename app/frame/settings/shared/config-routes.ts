import type { Config, ConfigChange } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';

/** The configuration as a window may see it: credentials masked or withheld. */
export const readConfig: Route<object, Config> = route('GET', '/api/config');
/**
 * Takes only the keys that change. A credential that comes back masked or empty keeps its stored value; null clears
 * it. Any other key that is null is passed over.
 */
export const writeConfig: Route<ConfigChange, { ok: true }> = route('POST', '/api/config');
