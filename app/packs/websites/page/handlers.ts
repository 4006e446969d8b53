import { loader, on } from '#core/page/handlers.ts';

const screen = loader(() => import('./screen.ts'));

/** Draws the page of the user's websites into its place. */
export async function _wsShow(place: HTMLElement): Promise<void> {
  await (await screen()).openWebsites(place);
}

/** Walks through putting the site online, or through publishing what has changed. */
export async function _wsWizard(mode?: 'launch' | 'update'): Promise<void> {
  if (on._activePanel !== 'website') await on._packPageOpen('website');
  await (await screen()).wizard(mode);
}

export function _wsWzOpen(address: string): void {
  if (/^https?:\/\//i.test(address)) window.open(address, '_blank', 'noopener');
}
