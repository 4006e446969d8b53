// The people of the user's company, read from Google with the grant of the company sign-in. They are no contacts, never leave
// this computer, and are replaced as a whole by each read.
import { readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { holds } from '#core/shared/searched.ts';
import { tokens } from '#mail/mailbox/server/door.ts';
import type { DirectoryRow } from '../shared/routes.ts';

/** Below the address of the People API. */
export const DIRECTORY_URL = '/people:listDirectoryPeople';
const dayMs = 86_400_000;
const mostPages = 60;

type Marked = { metadata?: { primary?: boolean } };
export interface GooglePerson {
  emailAddresses?: (Marked & { value?: string })[];
  names?: (Marked & { displayName?: string })[];
  organizations?: (Marked & { title?: string; department?: string })[];
  photos?: (Marked & { url?: string; default?: boolean })[];
}

const cut = (text: unknown, longest = 300): string =>
  String(text ?? '')
    .trim()
    .slice(0, longest);
const chosen = <One extends Marked>(entries: One[] = []): One | undefined =>
  entries.find(({ metadata }) => metadata?.primary) ?? entries[0];

/** Nothing for a person without an address that can be used. */
export function rowOf(person: GooglePerson): DirectoryRow | undefined {
  const email = cut(chosen(person.emailAddresses)?.value, 200).toLowerCase();
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) return undefined;
  const [work, photo] = [chosen(person.organizations), chosen(person.photos)];
  const picture = cut(photo?.url, 600);
  return {
    email,
    name: cut(chosen(person.names)?.displayName, 160) || email.slice(0, email.indexOf('@')),
    title: cut(work?.title, 160),
    department: cut(work?.department, 160),
    photo: picture.startsWith('https://') && !photo?.default ? picture : '',
  };
}

/** Each word must stand somewhere in the person's name, address, title or department. */
export function matches({ name, email, title, department }: DirectoryRow, q: string): boolean {
  const text = `${name} ${email} ${title} ${department}`;
  return q
    .trim()
    .slice(0, 120)
    .split(/\s+/)
    .every((word) => holds(text, word));
}

/** Whoever is called so comes before those in whose title it stands: of a hundred in Customer Success, somebody looks for Tom. */
export function foundIn(rows: readonly DirectoryRow[], q: string): DirectoryRow[] {
  const words = q.trim().split(/\s+/);
  const isCalled = ({ name, email }: DirectoryRow): boolean => words.some((word) => holds(` ${name} ${email}`, ` ${word}`));
  const found = rows.filter((row) => matches(row, q));
  return [...found.filter(isCalled), ...found.filter((row) => !isCalled(row))];
}

export function refusalOf(status: number, message: string): string {
  const said = cut(message);
  if (status === 403 && /has not been used|is disabled|not been enabled/i.test(said))
    return 'The People API is not turned on for your organization’s Google project. An admin turns it on in the Google Cloud console, then sign in again.';
  if (status === 403)
    return 'Google would not share the company directory. A Google Workspace admin allows it under Directory settings (contact sharing), or the account is not a Workspace account.';
  if (status === 401) return 'The company sign-in has run out. Sign in with your company again.';
  return said || `Google answered ${status}.`;
}

/** The company sign-in holds a grant that includes the directory. */
function isGranted({ googleOAuth }: Config): boolean {
  const grant = googleOAuth as { via?: string; refreshToken?: string; directory?: boolean } | undefined;
  return grant?.via === 'sso' && Boolean(grant.refreshToken) && grant.directory === true;
}

interface Kept {
  at: string;
  rows: DirectoryRow[];
}
export interface CompanyDirectory {
  /** Reads Google again when a day has passed, or at once when that is asked. A refusal leaves what was read before. */
  read(now?: boolean): Promise<Kept & { on: boolean; note: string }>;
}
export const companyDirectory: Service<CompanyDirectory> = service('the company directory');

export function makeDirectory(app: App): CompanyDirectory {
  const path = join(app.dataDir, 'company-directory.json');
  let kept: Kept = { at: '', rows: [] };
  try {
    kept = JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    // Nothing was read yet.
  }
  let triedAt = -Infinity;
  let note = '';
  let first: Promise<void> | undefined;

  async function fromGoogle(): Promise<DirectoryRow[]> {
    const token = await app.use(tokens)._googleToken();
    const rows = new Map<string, DirectoryRow>();
    let pageToken = '';
    for (let page = 0; page < mostPages; page += 1) {
      const query = new URLSearchParams({ readMask: 'names,emailAddresses,organizations,photos', pageSize: '1000' });
      query.append('sources', 'DIRECTORY_SOURCE_TYPE_DOMAIN_PROFILE');
      if (pageToken) query.set('pageToken', pageToken);
      const url = `${address(app.loadConfig(), 'googlePeopleUrl')}${DIRECTORY_URL}?${query}`;
      const response = await app.fetch('Read the directory of your company', url, { headers: { authorization: `Bearer ${token}` } });
      const answer = (await response.json().catch(() => ({}))) as {
        people?: GooglePerson[];
        nextPageToken?: string;
        error?: { message?: string };
      };
      if (!response.ok) throw new Error(refusalOf(response.status, answer.error?.message ?? ''));
      for (const person of answer.people ?? []) {
        const row = rowOf(person);
        if (row) rows.set(row.email, row);
      }
      pageToken = answer.nextPageToken ?? '';
      if (!pageToken) break;
    }
    return [...rows.values()].toSorted((a, b) => a.name.localeCompare(b.name));
  }

  async function renew(): Promise<void> {
    triedAt = app.now();
    try {
      kept = { rows: await fromGoogle(), at: new Date(app.now()).toISOString() };
      note = '';
      await writeFile(path, JSON.stringify(kept), { mode: 0o600 });
    } catch (error) {
      note = reasonOf(error);
    }
  }
  return {
    async read(now = false) {
      const on = isGranted(app.loadConfig());
      if (!on) return { at: '', rows: [], on, note: 'Your company sign-in does not include the company directory.' };
      const isOld = Math.abs(app.now() - (Date.parse(kept.at) || 0)) >= dayMs;
      // What failed is not tried again at each keystroke.
      if (now || (isOld && Math.abs(app.now() - triedAt) > 600_000)) await (first = renew());
      // Who types on while the first read runs finds nobody before it is through.
      else if (!kept.at) await first;
      return { ...kept, on, note };
    },
  };
}
