import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import type { Store } from '#core/server/store.ts';
import { tableName } from '#core/shared/records.ts';
import type { Act } from '../shared/acts.ts';
import type { Viewer } from '../shared/payload.ts';
import { closesAt, type Zone } from '../shared/zone.ts';

const people = ['contact', 'lead', 'partner', 'company'].map(tableName);

/** Whether a page's reader was a contact who has been deleted: nothing more goes to them by itself. Others have no record to lose. */
export function wasDeleted({ get }: Pick<Store, 'get'>, { id = '' }: Viewer = {}): boolean {
  return /^[a-z]+-\w{6,}$/i.test(id) && !people.some((table) => get(table, id));
}

/** Nobody could read what is put on a page that has closed by itself, nor follow its links. */
export function refuseExpired({ now }: App, zone: Zone): void {
  if (closesAt(zone) < now()) throw new Refusal('This zone has expired, so its links lead nowhere. Publish it with a later day first.');
}

/** Whether `said` stands on another page than the published one, where `text` then answers it. */
export async function answeredThere(app: App, id: string, said: Act | undefined, text: string): Promise<boolean> {
  for (const hooks of said ? app.gather('zones') : []) if (await hooks.answerThere?.(id, said!, text, app)) return true;
  return false;
}
