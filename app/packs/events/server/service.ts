import type { App } from '#core/server/app.ts';
import { eventsBase, noAddress } from '#core/shared/addresses.ts';
import { postTo, type Failed } from '#outreach/tracking/server/door.ts';
import type { EventOperation, EventOperations } from '../shared/function.ts';

export type EventsAnswer<Op extends EventOperation> = ({ ok: true } & EventOperations[Op][1]) | Failed;

/** Asks the events service as this install; never throws. */
export async function askEvents<Op extends EventOperation>(
  app: App,
  operation: Op,
  fields: EventOperations[Op][0],
): Promise<EventsAnswer<Op>> {
  const config = app.loadConfig();
  const base = eventsBase(config);
  if (!base) return { ok: false, error: noAddress('eventRoomsUrl') };
  const { installId = '', userEmail = '', appToken: token = '' } = config;
  const sent = { installId, email: userEmail.toLowerCase(), token, ...fields };
  const purpose = 'Publishes your event pages, and brings their registrations';
  return postTo<{ ok: true } & EventOperations[Op][1]>(app, `${base}/${operation}`, sent, purpose, 'The event page service');
}

/** The same where only a confirmation will do. */
export async function confirmed<Op extends EventOperation>(app: App, operation: Op, fields: EventOperations[Op][0]): Promise<void> {
  const answer = await askEvents(app, operation, fields);
  if (!answer.ok) throw new Error(answer.error);
}
