import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';

/** Settings that can't be read leave the list as it was. */
export async function readActivityTypes(): Promise<void> {
  const config = await ask(readConfig, {});
  if (!('ok' in config)) on._activityTypes = config.activityTypes ?? [];
}
