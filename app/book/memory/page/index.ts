import { expose } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';

/** Says under a drafted mail which of the organization's resources it was written from. */
function _zvDraftShelfNote({ shelf }: { shelf?: { sources: string[] } }, status: HTMLElement | null): void {
  if (shelf?.sources.length) status?.append(` From your org resources: ${shelf.sources.join(', ')}.`);
}

type Own = { _zvDraftShelfNote: typeof _zvDraftShelfNote };
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ _zvDraftShelfNote });

panel({ key: 'memory', label: 'Memory', icon: 'sparkle', open: async (place) => (await import('./screen.ts')).openMemory(place) });
