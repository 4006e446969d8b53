/** What is known before a home is held open: who may hold it, and in whose name the mail goes. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { fromNameDefault } from '#packs/events/shared/routes.ts';
import { type Host, openHouseSetup } from '../../shared/start-routes.ts';
import { listings } from '../door.ts';
import { ownContact } from '../own-contact.ts';
import { personOf } from './seller-homes.ts';

/** `listingAgentRef` names a "Listing Agent". */
function roleOf(key: string): string {
  const words = key.replace(/Ref$/, '').replace(/([a-z])([A-Z])/g, '$1 $2');
  return words.charAt(0).toUpperCase() + words.slice(1);
}

/** The user first, then the agents whom the listing names, each once with all that they are. */
export function hostsOf(app: App, listing: object, me: string): Host[] {
  const hosts = new Map<string, Host>();
  const add = (id: string, role: string): void => {
    const person = personOf(app, id);
    if (!person) return;
    const host = hosts.get(id) ?? { ...person, role: '' };
    const roles = host.role.split(' · ').filter(Boolean);
    if (role && !roles.includes(role)) host.role = [...roles, role].join(' · ');
    host.role ||= firstText(app.store.get('contact', id) ?? {}, 'jobTitle');
    hosts.set(id, host);
  };
  if (me) add(me, 'You');
  for (const [key, value] of Object.entries(listing))
    if (/agent/i.test(key) && key.endsWith('Ref') && text(value).startsWith('contact:'))
      add(text(value).slice('contact:'.length), roleOf(key));
  return [...hosts.values()];
}

export const answerOpenHouseSetup: Answered = answer(openHouseSetup, { listing: z.string() }, async ({ listing: id }, app) => {
  const listing = app.use(listings)._bzFindListing(id);
  if (!listing) return refuse(404, 'listing not found');
  const me = (await ownContact(app))?.id ?? '';
  const named = app.answers(fromNameDefault) ? await app.api(fromNameDefault, {}).catch(() => undefined) : undefined;
  return {
    ok: true,
    listingId: id,
    type: listing._type,
    hosts: hostsOf(app, listing, me),
    me,
    fromName: named?.ok ? named.fromName : '',
  };
});
