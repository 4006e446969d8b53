// Who verified an address, with the name and company that their install tells: the owner's list of sign-ups.
import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
import type { Verified } from '#team/owner-console/shared/onboarding.ts';
import type { SignupProfile } from '#team/usage/shared/signup.ts';
import { forInstalls, operation, type Cloud, type Endpoint } from '../cloud.ts';
import type { Caller } from '../callers.ts';
import { toldOwner } from './records.ts';
import { forOwner } from './settings.ts';

const path = cloudPaths.transportProxyUrl;
const text = z.string().transform((given) => given.trim().slice(0, 200));

export const signupTables = `
  CREATE TABLE IF NOT EXISTS transport_signups (
    email TEXT NOT NULL, installId TEXT NOT NULL, verifiedAt TEXT NOT NULL,
    name TEXT NOT NULL DEFAULT '', company TEXT NOT NULL DEFAULT '', phone TEXT NOT NULL DEFAULT '', org TEXT NOT NULL DEFAULT '',
    PRIMARY KEY (email, installId));
  -- Their installs go on telling of themselves, which brings no sign-up back.
  CREATE TABLE IF NOT EXISTS transport_removed_signups (email TEXT NOT NULL, installId TEXT NOT NULL, PRIMARY KEY (email, installId));`;

type Row = Caller & SignupProfile & { verifiedAt: string };

export function noteSignup({ db, now }: Cloud, { email, installId }: Caller): void {
  db.prepare('DELETE FROM transport_removed_signups WHERE email = ? AND installId = ?').run(email, installId);
  db.prepare('INSERT OR IGNORE INTO transport_signups (email, installId, verifiedAt) VALUES (?, ?, ?)').run(
    email,
    installId,
    new Date(now()).toISOString(),
  );
}

/** One for each address, the latest of its installs first. */
export function allSignups({ db }: Cloud): Verified[] {
  const rows = db.prepare<[], Row>('SELECT * FROM transport_signups ORDER BY verifiedAt DESC').all();
  return [...Map.groupBy(rows, ({ email }) => email)].map(([email, own]) => {
    const said = (field: keyof SignupProfile): string => own.find((row) => row[field])?.[field] ?? '';
    return {
      key: email,
      email,
      name: said('name'),
      company: said('company'),
      phone: said('phone'),
      org: said('org'),
      installId: own[0]?.installId ?? '',
      installIds: own.map(({ installId }) => installId),
      installSeen: Object.fromEntries(own.map(({ installId, verifiedAt }) => [installId, verifiedAt])),
      verifiedAt: own[0]?.verifiedAt ?? '',
    };
  });
}

export const profileForm: z.ZodType<SignupProfile> = z.object({ name: text, company: text, phone: text, org: text });
export function noteProfile({ db }: Cloud, profile: SignupProfile, caller: Caller): void {
  db.prepare(
    'UPDATE transport_signups SET name = @name, company = @company, phone = @phone, org = @org WHERE email = @email AND installId = @installId',
  ).run({ ...profile, ...caller });
}

function keepProfile({ profile }: { profile: SignupProfile }, cloud: Cloud, caller: Caller): object {
  const isRemoved = cloud.db.prepare('SELECT 1 FROM transport_removed_signups WHERE email = @email AND installId = @installId').get(caller);
  // One that was verified before this list was kept.
  if (!isRemoved) noteSignup(cloud, caller);
  noteProfile(cloud, profile, caller);
  return { ok: true };
}

/** Takes away what an install sent to the owner; with the address, its sign-up too, so that it can be verified elsewhere. */
function removeInstall({ removed: installId, emailKey }: { removed: string; emailKey?: string }, cloud: Cloud): object {
  const gone = cloud.db.prepare(`DELETE FROM transport_records WHERE ${toldOwner}`).run(installId);
  if (emailKey) {
    cloud.db.prepare('DELETE FROM transport_signups WHERE email = ? AND installId = ?').run(emailKey, installId);
    cloud.db.prepare('INSERT OR IGNORE INTO transport_removed_signups VALUES (?, ?)').run(emailKey, installId);
    cloud.db
      .prepare('DELETE FROM transport_onboarding WHERE email = ? AND NOT EXISTS (SELECT 1 FROM transport_signups WHERE email = ?)')
      .run(emailKey, emailKey);
  }
  return { ok: true, records: gone.changes };
}

export const signups: Endpoint[] = [
  forInstalls(operation(path, 'signupProfile'), { profile: profileForm }, keepProfile),
  forOwner('signupList', {}, (_, cloud) => ({ ok: true, signups: allSignups(cloud) })),
  forOwner('installRemove', { removed: z.string().min(1), emailKey: z.string().optional() }, removeInstall),
  forOwner('installRestore', { restored: z.string().min(1) }, ({ restored }, { db }) => {
    db.prepare('DELETE FROM transport_removed_signups WHERE installId = ?').run(restored);
    return { ok: true };
  }),
];
