// Who verified an address, with the name and company that their install tells: the owner's list of sign-ups.
import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
import type { Signup, SignupProfile } from '#team/usage/shared/signup.ts';
import { forInstalls, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import type { Caller } from '../callers.ts';
import { isOwnerSecret } from './records.ts';

const path = cloudPaths.transportProxyUrl;
const text = z.string().transform((given) => given.trim().slice(0, 200));

export const signupTables = `
  CREATE TABLE IF NOT EXISTS transport_signups (
    email TEXT NOT NULL, installId TEXT NOT NULL, verifiedAt TEXT NOT NULL,
    name TEXT NOT NULL DEFAULT '', company TEXT NOT NULL DEFAULT '', phone TEXT NOT NULL DEFAULT '', org TEXT NOT NULL DEFAULT '',
    PRIMARY KEY (email, installId));`;

export function noteSignup({ db, now }: Cloud, { email, installId }: Caller): void {
  db.prepare('INSERT OR IGNORE INTO transport_signups (email, installId, verifiedAt) VALUES (?, ?, ?)').run(
    email,
    installId,
    new Date(now()).toISOString(),
  );
}

function keepProfile({ profile }: { profile: SignupProfile }, cloud: Cloud, caller: Caller): object {
  // One that was verified before this list was kept.
  noteSignup(cloud, caller);
  cloud.db
    .prepare(
      'UPDATE transport_signups SET name = @name, company = @company, phone = @phone, org = @org WHERE email = @email AND installId = @installId',
    )
    .run({ ...profile, ...caller });
  return { ok: true };
}

export const signups: Endpoint[] = [
  forInstalls(operation(path, 'signupProfile'), { profile: z.object({ name: text, company: text, phone: text, org: text }) }, keepProfile),
  forInstalls(operation(path, 'signupList'), { ownerSecret: z.string() }, ({ ownerSecret }, cloud) => {
    if (!isOwnerSecret(ownerSecret, cloud)) throw new Refusal(403, 'That is not the owner secret.');
    return { ok: true, signups: cloud.db.prepare<[], Signup>('SELECT * FROM transport_signups ORDER BY verifiedAt').all() };
  }),
];
