import type { Config } from '#core/shared/config.ts';
import type { App } from '../app.ts';

/** Does the work soon after a setting was given another value, such as a sign-in that was made anew. */
export function followSetting(app: App, read: (config: Config) => string | undefined, name: string, work: () => Promise<unknown>): void {
  let before = read(app.loadConfig());
  app.config.onSave((config) => {
    const now = read(config);
    if (now && now !== before) app.after(name, 0, work);
    before = now;
  });
}
