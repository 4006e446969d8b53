import type { App } from '#core/server/app.ts';
import { _trackClickBase } from '../shared/hosted.ts';
import { trackingSync } from '../shared/tracking.ts';

/** The install id of a first launch is made a moment after the start, and the registration needs it. */
const waitMs = 45_000;

/** Makes the signing key known to the click service, once a process; a failure lets the next call schedule another try. */
export function makeKeyRegistration(app: App): { _trackKeyRegisterSoon(key: string): void } {
  let scheduled = false;
  const failed = (why: string): void => {
    scheduled = false;
    app.log(`[track] click-signing key not registered: ${why}`);
  };
  const register = async (): Promise<void> => {
    const config = app.loadConfig();
    if (config.trackOpens === false || !config.installId || !_trackClickBase(config)) return;
    try {
      const synced = await app.api(trackingSync, {});
      if (synced.ok) app.log('[track] click-signing key registered');
      else failed(synced.error || 'sync failed');
    } catch (error) {
      failed(error instanceof Error ? error.message : String(error));
    }
  };
  return {
    _trackKeyRegisterSoon(key) {
      if (!key || scheduled) return;
      scheduled = true;
      app.after('the registration of the click-signing key', waitMs, register);
    },
  };
}
