export { _memOpenEmailWhenReady } from './open-mail.ts';

/** Says under a drafted mail which of the organization's resources it was written from. */
export function _zvDraftShelfNote({ shelf }: { shelf?: { sources: string[] } }, status: HTMLElement | null): void {
  if (shelf?.sources.length) status?.append(` From your org resources: ${shelf.sources.join(', ')}.`);
}
