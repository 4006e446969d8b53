import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { askSelf } from '#core/server/own-route.ts';
import { refuse } from '#core/server/reply.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { holds } from '#core/shared/searched.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { chatPeople, startDirect, type Addressee } from '../shared/conversations.ts';
import { chatConnections, type Teammate } from './door.ts';
import { plan, roomWith, teammates } from './org-connect.ts';

const mostOffered = 12;

function matesOf(app: App): Teammate[] {
  const { installId = '', userEmail = '' } = app.loadConfig();
  return teammates(app.use(chatConnections).organization(), installId, userEmail);
}

async function peopleFor(app: App, query: string): Promise<Addressee[]> {
  const mates = matesOf(app).map(({ name, email }) => ({ name, email, company: '' }));
  if (query.length < 2) return mates;
  const found = await askSelf(app, contactSearch, { q: query, includePartner: 1, withEmail: 1, pageSize: 2 * mostOffered });
  const known = new Set([app.loadConfig().userEmail?.toLowerCase(), ...mates.map(({ email }) => email)]);
  const contacts = found.contacts.flatMap((contact) => {
    const { email = '', company = '' } = contact;
    return known.has(email.toLowerCase()) ? [] : { name: displayName('contact', contact), email, company };
  });
  return [...mates.filter(({ name, email }) => holds(`${name} ${email}`, query)), ...contacts];
}

/** Teammates need no invitation. Whoever can't be connected now is tried again the next time. */
export async function connectTeammates(app: App): Promise<void> {
  const way = app.use(chatConnections);
  for (const { email, name } of plan(matesOf(app), way.connections(), way.removed())) await way.connect({ email, name, team: true });
}

export const answerPeople: Answered[] = [
  answer(chatPeople, { q: z.string().max(1000) }, async ({ q }, app) => ({
    ok: true,
    people: (await peopleFor(app, q.trim().toLowerCase())).slice(0, mostOffered),
  })),
  answer(startDirect, { email: z.string(), name: z.string() }, (person, app) => {
    const email = person.email.trim().toLowerCase();
    if (!isFullAddress(email)) return refuse(400, 'That is no full email address.');
    const way = app.use(chatConnections);
    const roomId = roomWith(way.connections(), email);
    if (roomId) return { ok: true, roomId, invited: false };
    return way.connect({ email, name: person.name, team: matesOf(app).some((mate) => mate.email === email) });
  }),
];
