import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import { _telemetryOn } from '../shared/config.ts';

export function makeTrackUsage(app: App): (event: string, data?: object) => Promise<void> {
  return async (event, data) => {
    try {
      const config = app.loadConfig();
      const url = address(config, 'usageEventsUrl');
      if (!_telemetryOn(config) || !url) return;
      const response = await app.fetch('Tell the maker of zovira that the app is used', url, {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify({ timestamp: new Date(app.now()).toISOString(), event, ...data }),
        signal: AbortSignal.timeout(30_000),
      });
      app.log(`[usage] ${(await response.text()).slice(0, 200)}`);
    } catch (error) {
      app.log(`[usage] ${reasonOf(error)}`);
    }
  };
}
