import type { App } from '#core/server/app.ts';
import { callerMode } from '#core/server/caller-mark.ts';
import type { Incoming } from '#core/server/store.ts';
import { firstText, lacks } from '../shared/first-text.ts';
import { customTypes } from './door.ts';

const aboutFields = ['companyId', 'partnerId', 'entityId', 'contactId'] as const;
const dealOrPeople = ['opportunityId', 'oppId', 'contactIds'] as const;

/** In place: a friend or a thing of one's own is at no account that would tell its side. Made in life mode, it is kept from colleagues, and a task from the user's work. */
export function keepOwnLife({ table, record, previous, actor }: Incoming, { use }: App): void {
  if (callerMode() !== 'life' || previous || !record.id || actor !== 'user' || firstText(record, ...aboutFields)) return;
  if (table === 'activity' && dealOrPeople.every((field) => lacks(record, field))) record['space'] = 'life';
  if (table === 'contact' || use(customTypes).all().has(table)) record.teamSyncOff = true;
}
