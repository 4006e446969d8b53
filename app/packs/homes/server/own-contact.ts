import type { App } from '#core/server/app.ts';
import { inUsualMode } from '#core/server/caller-mark.ts';
import { newId } from '#core/shared/records.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { nameKey } from '#book/contacts/shared/name-key.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { text } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { turns } from '#zones/hub/server/door.ts';
import { listings } from './door.ts';

/**
 * The user as an agent, under whom listings and days are kept. Made of the configuration where no contact has their address;
 * the listings that only named them are theirs from then on.
 */
export const ownContact = (app: App): Promise<Contact | undefined> =>
  app.use(turns)('own contact', () => inUsualMode(() => findOrMake(app)));

async function findOrMake(app: App): Promise<Contact | undefined> {
  const { store } = app;
  const known = await app.use(listings)._bzMe();
  const { userEmail = '', userName = '', userTitle = '' } = app.loadConfig();
  if (known || !(userEmail || userName)) return known;
  const { first, last } = splitName(userName);
  const made = await store.put('contact', {
    id: newId('Contact-'),
    ...(first && { firstName: first }),
    ...(last && { lastName: last }),
    ...(userEmail && { email: userEmail }),
    jobTitle: userTitle || 'Real estate agent',
  });
  // Without an address nothing but this says who it is.
  if (!userEmail) await app.saveConfig({ agentContactId: made.id });
  const name = nameKey(personName(made));
  for (const { type, key } of name ? app.use(listings).onOffer() : [])
    for (const row of await store.findLiteSoon(type, [key, `${key}Ref`]))
      if (!row[`${key}Ref`] && nameKey(text(row[key])) === name) await store.patch(type, row.id, { [`${key}Ref`]: `contact:${made.id}` });
  return made;
}
