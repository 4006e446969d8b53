import type { App } from '#core/server/app.ts';
import { filterInSteps } from '#core/server/pause.ts';
import { wall } from '#mail/filing/server/door.ts';

/**
 * The tracked mail of the user's work. What went to the places of their own life is none, nor what left the private mailbox for
 * somebody without an account.
 */
export async function workTracks<Row extends { id: string; contactId?: unknown; accountEmail?: unknown }>(
  { store, use }: App,
  tracks: readonly Row[],
): Promise<Row[]> {
  const [isErrand, isOfWork] = [await use(wall).errands(), await use(wall).mailOf('work')];
  function hasAccount(contactId: unknown): boolean {
    const contact = contactId ? store.get('contact', String(contactId)) : null;
    return Boolean(contact?.companyId || contact?.partnerId);
  }
  return filterInSteps(
    tracks,
    (track) => !isErrand(track) && (isOfWork({ accountEmail: String(track.accountEmail ?? '') }, 'out') || hasAccount(track.contactId)),
  );
}
