/** The ways in from other pages. */
import { on } from '#core/page/handlers.ts';
import type { AutoOptions } from './automations/walk.ts';

export async function _zvOpenAutoWizard(options: AutoOptions = {}): Promise<void> {
  await on._zvsWizOpen('automations', options);
}
