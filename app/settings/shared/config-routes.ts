import type { Config } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';

/** The configuration as a window may see it: credentials masked or withheld. */
export const readConfig: Route<object, Config> = route('GET', '/api/config');
/** Takes only the keys that change. */
export const writeConfig: Route<Config, { ok: true }> = route('POST', '/api/config');
