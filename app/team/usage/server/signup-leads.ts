import type { App } from '#core/server/app.ts';
import { tokenHash } from '#core/server/http/secret.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { newId } from '#core/shared/records.ts';
import { addressesHeld, addressFields } from '#book/contacts/shared/other-addresses.ts';
import { transport } from '#team/sharing/server/door.ts';
import { _transportProxyUrl } from '#team/sharing/shared/transport-settings.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import type { Signup } from '../shared/signup.ts';
import type { SignupLeads } from './door.ts';

const text = (value: unknown, most: number): string => String(value ?? '').slice(0, most);

/** Those of the addresses that a lead or a contact has. */
async function onFile({ store }: App, addresses: ReadonlySet<string>): Promise<Set<string>> {
  const known = new Set<string>();
  for (const table of ['lead', 'contact'] as const)
    await eachInSteps(await store.findLiteSoon(table, [...addressFields]), (person) => {
      for (const address of addressesHeld(person).map(plainAddress)) if (addresses.has(address)) known.add(address);
    });
  return known;
}

function notesOf({ verifiedAt, installId }: Signup): string {
  const on = verifiedAt ? ` on ${verifiedAt.slice(0, 10)}` : '';
  return `Signed up for zovira and verified their email${on}${installId ? ` (install ${installId})` : ''}.`;
}

/** Under which a sign-up is known whatever becomes of its lead. Somebody who was erased leaves no address behind. */
const markOf = ({ email }: Signup): string => tokenHash(plainAddress(email));

/** Makes a lead of everybody who verified an address and is in no list yet, once. One run waits for the last. */
export function makeSignupLeads(app: App): (config: Config, ownerSecret: string, onlyReads?: boolean) => Promise<SignupLeads> {
  const { store } = app;
  let last: Promise<unknown> = Promise.resolve();
  const settle = (signup: Signup): Promise<unknown> => store.put('settled_signup', { id: markOf(signup) });

  async function sync(config: Config, ownerSecret: string, onlyReads: boolean): Promise<SignupLeads> {
    const none = { ok: false, created: 0, signups: [] };
    if (!_transportProxyUrl(config) || !ownerSecret) return none;
    let signups: Signup[];
    try {
      const answer = await app.use(transport).ask<{ signups?: unknown }>('Read who signed up for zovira', 'signupList', { ownerSecret });
      signups = Array.isArray(answer.signups) ? answer.signups : [];
    } catch (error) {
      return { ...none, error: reasonOf(error) };
    }
    if (onlyReads) return { ok: true, created: 0, signups };
    const settled = new Set(store.findLeanIds('settled_signup', signups.map(markOf)).map(({ id }) => id));
    const open = signups.filter((signup) => !settled.has(markOf(signup)));
    const known = await onFile(app, new Set(open.map(({ email }) => plainAddress(email))));
    known.add(plainAddress(config.userEmail));
    let created = 0;
    for (const signup of open) {
      const email = plainAddress(signup.email);
      if (email.indexOf('@') < 1) continue;
      if (known.has(email)) {
        await settle(signup);
        continue;
      }
      const now = new Date(app.now()).toISOString();
      const lead = {
        id: newId('lead_', 5),
        name: text(signup.name, 140) || email,
        email,
        company: text(signup.company || signup.org, 140),
        phone: text(signup.phone, 40),
        source: 'zovira signup',
        status: 'New',
        leadScore: 70,
        notes: notesOf(signup),
        createdAt: signup.verifiedAt || now,
        updatedAt: now,
      };
      try {
        await store.put('lead', lead, { actor: 'system' });
        await settle(signup);
        known.add(email);
        created += 1;
        app.log(`[signup-lead] created lead for ${email}`);
      } catch {
        // The next run makes it.
      }
      await pause();
    }
    return { ok: true, created, signups };
  }

  return (config, ownerSecret, onlyReads = false) => {
    const next = last.then(() => sync(config, ownerSecret, onlyReads));
    last = next.catch(() => {});
    return next;
  };
}
