import type { App } from '#core/server/app.ts';
import { eachInSteps, filterInSteps } from '#core/server/pause.ts';

/**
 * The people whose sequences stand still: a reply, a pause or the user holds every step that waits for them. Of those who get the
 * mails of an event besides, the sequence that they are in counts.
 */
export async function peopleOnHold({ store }: Pick<App, 'store'>): Promise<Set<string>> {
  const [held, goingOn] = [new Map<string, string>(), new Set<string>()];
  await eachInSteps(
    await store.findLiteSoon('scheduled_email', ['contactId', 'sequenceId', 'status']),
    ({ contactId, sequenceId, status }) => {
      const run = `${String(contactId)} ${String(sequenceId)}`;
      if (sequenceId && status === 'paused') held.set(run, String(contactId));
      if (sequenceId && (status === 'pending' || status === 'handed')) goingOn.add(run).add(String(contactId));
    },
  );
  const isOnHold = (id: string): boolean => {
    const current = `${id} ${store.get('contact', id)?.currentSequence}`;
    return !goingOn.has(held.has(current) ? current : id);
  };
  return new Set(await filterInSteps([...new Set(held.values())], isOnHold));
}
