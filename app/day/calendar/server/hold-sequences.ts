import { addressIndex } from '#book/search/server/door.ts';
import type { App } from '#core/server/app.ts';
import { sendQueue } from '#outreach/sequences/server/door.ts';

/** Nobody who is about to meet the user is asked for a meeting by the next step of a sequence. */
export async function holdSequences({ use }: App, email: string): Promise<void> {
  for (const { type, id } of (await use(addressIndex)()).withAddress(email))
    await use(sendQueue)._engPauseSequence({ type, rec: { id } }, 'call booked');
}
