import type { App } from '#core/server/app.ts';
import { tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';

export interface Buyer {
  id: string;
  name: string;
  lastName: string;
  /** In lower case. */
  email: string;
}

const most = 15;

/** The people on a search, a Rudi Zadu or a showing day: the contacts linked to it, but for the agent whose day it is. */
export function _bzBuyers(app: App, recordId: string): Buyer[] {
  const day = app.store.get(tableName('showing_day'), recordId);
  const config = app.loadConfig();
  const agents = day
    ? [firstText(day, 'agentContactId'), firstText(config, 'agentContactId'), config.userEmail?.trim().toLowerCase()].filter(Boolean)
    : [];
  const buyers = app.store.getLinked(recordId).flatMap((id) => {
    const contact = app.store.get('contact', id) ?? {};
    const email = firstText(contact, 'email').toLowerCase();
    const name = personName(contact) || email;
    return name && !agents.includes(id) && !agents.includes(email) ? { id, name, lastName: firstText(contact, 'lastName'), email } : [];
  });
  return buyers.slice(0, most);
}
