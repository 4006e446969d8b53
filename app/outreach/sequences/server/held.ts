import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';

/** The people whose sequences stand still: a reply, a pause or the user holds every step that waits for them. */
export async function peopleOnHold({ store }: Pick<App, 'store'>): Promise<Set<string>> {
  const [held, goingOn] = [new Set<string>(), new Set<string>()];
  await eachInSteps(
    await store.findLiteSoon('scheduled_email', ['contactId', 'sequenceId', 'status']),
    ({ contactId, sequenceId, status }) => {
      if (sequenceId && status === 'paused') held.add(String(contactId));
      if (sequenceId && (status === 'pending' || status === 'handed')) goingOn.add(String(contactId));
    },
  );
  return new Set([...held].filter((id) => !goingOn.has(id)));
}
