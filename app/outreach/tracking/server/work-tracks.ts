import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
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
  const hasAccount = (contactId: unknown): boolean => Boolean(contactId && store.get('contact', String(contactId))?.companyId);
  const kept: Row[] = [];
  await eachInSteps(tracks, (track) => {
    const accountEmail = String(track.accountEmail ?? '');
    if (!isErrand(track) && (isOfWork({ accountEmail }, 'out') || hasAccount(track.contactId))) kept.push(track);
  });
  return kept;
}
