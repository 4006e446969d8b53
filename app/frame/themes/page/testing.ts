import type { Config, ConfigChange } from '#core/shared/config.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';

/** Opens the frame with its theme list over settings that keep what is written to them. */
export async function openLook(config: Config = {}, answers: Record<string, unknown> = {}): Promise<Served & { config: Config }> {
  openFrame();
  Object.assign(window, { _introsOn: () => true });
  const served = serve({
    'GET /api/config': () => structuredClone(config),
    'POST /api/config': (sent: ConfigChange) => (Object.assign(config, sent), { ok: true }),
    ...answers,
  });
  await import('./index.ts');
  return { ...served, config };
}
