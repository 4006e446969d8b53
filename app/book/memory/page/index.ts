import { expose, later, loader, type LaterOf, type Loader } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';

const screen: Loader<typeof import('./screen.ts')> = loader(() => import('./screen.ts'));
const ofScreen = [
  '_memAsk',
  '_memAutoSet',
  '_memIndex',
  '_memLoadStatus',
  '_memOpenSource',
  '_memPollJob',
  '_memRenderHits',
  '_memSearch',
] as const;

/** Says under a drafted mail which of the organization's resources it was written from. */
function _zvDraftShelfNote({ shelf }: { shelf?: { sources: string[] } }, status: HTMLElement | null): void {
  if (shelf?.sources.length) status?.append(` From your org resources: ${shelf.sources.join(', ')}.`);
}

type Own = LaterOf<typeof screen, (typeof ofScreen)[number]> & { _zvDraftShelfNote: typeof _zvDraftShelfNote };
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ ...later(screen, ofScreen), _zvDraftShelfNote });

panel({ key: 'memory', label: 'Memory', icon: 'sparkle', open: async (place) => (await screen()).openMemory(place) });
