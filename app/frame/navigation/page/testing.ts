import { expose } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { openFrame } from '#core/page/testing.ts';

export { serve } from '#core/page/testing.ts';

/** The frame with pages that show nothing but their name, and the menus drawn. */
export async function openMenus(pages: string[]): Promise<void> {
  openFrame();
  expose({ _edtDef: () => undefined });
  for (const key of pages) panel({ key, label: key, icon: 'grid', open: (place) => void (place.textContent = key) });
  await import('./index.ts');
}
