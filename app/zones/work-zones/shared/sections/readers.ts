/** Writing for the people who read a team's page: their roles, the names a model gets wrong, and one row for each meeting. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import type { AccountCall } from '#zones/hub/shared/material.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import { day } from './lines.ts';

interface ReaderRole {
  label: string;
  /** What a reader in this role wants of the page. */
  lens: string;
  words: RegExp;
}
/** The function before the rank: a customer success manager is `cs`. */
export type RoleKey = 'cs' | 'consultant' | 'partner' | 'manager' | 'other';
const roles: Record<RoleKey, ReaderRole> = {
  cs: {
    label: 'customer success',
    lens: 'what was promised, how the customer will use it, and what could put adoption at risk',
    words: /\b(?:customer success|csm|success|onboarding|implementation|support)\b/,
  },
  consultant: {
    label: 'solution consultant',
    lens: 'the technical need, what they run today, and what the demonstration has to prove',
    words: /\b(?:solutions?|consultant|engineer|architect|pre-?sales|technical|se)\b/,
  },
  partner: {
    label: 'partner',
    lens: 'where the work stands, who does what next, and where the partner can help',
    words: /\b(?:partner|alliance|channel|reseller|integrator|agency)\b/,
  },
  manager: {
    label: 'manager',
    lens: 'where the deal stands, what it hangs on, and what to ask the rep',
    words: /\b(?:vp|vice president|director|head|manager|chief|cro|ceo|cfo|coo|founder|owner|lead|account manager)\b/,
  },
  other: { label: 'colleague', lens: 'where things stand and what comes next', words: /^$/ },
};

export function roleFor(title: string | undefined = '', picked?: string): RoleKey {
  if (picked && Object.hasOwn(roles, picked)) return picked as RoleKey;
  const named = (Object.keys(roles) as RoleKey[]).find((key) => roles[key].words.test(title.trim().toLowerCase()));
  return (title.trim() && named) || 'other';
}

/** A rule for a model that writes for a team's page. */
export function teamLensRule(readers: readonly { name?: string; title?: string; role?: string }[]): string {
  const rule =
    ' THESE READERS ARE OUR OWN TEAM AND PARTNERS, not the prospect: write to them as colleagues, name the risk and the ask plainly, never pitch, and keep every number and date to the record below. ';
  const rows = readers.map(({ name, title, role }) => {
    const { label, lens } = roles[roleFor(title, role)];
    return `${cut(name, 80) || 'the reader'} (${label}) wants ${lens}`;
  });
  return rows.length ? `${rule}${rows.join('; ')}.` : rule;
}

/** Single letters put in, left out or changed between two words. */
function distance(a: string, b: string): number {
  let row = Array.from({ length: b.length + 1 }, (_, at) => at);
  for (const [i, letter] of [...a].entries()) {
    const next = [i + 1];
    for (const [j, other] of [...b].entries()) next.push(Math.min(next[j]! + 1, row[j + 1]! + 1, row[j]! + Number(letter !== other)));
    row = next;
  }
  return row[b.length] ?? b.length;
}

/** Mends a surname that a model misspelled behind a known first name. */
export function fixNames(text: string, people: readonly ({ name?: string } | string)[]): string {
  let mended = text;
  const seen = new Set<string>();
  const nameOf = (person: (typeof people)[number]): string => (typeof person === 'string' ? person : (person.name ?? '')).trim();
  // Of "Dr. Eva Meier" the title is no first name: another Dr. may be called Meyer.
  const names = text ? people.map((person) => withoutTitle(nameOf(person)).split(/\s+/)) : [];
  // Anna Berger is no misspelled Anna Berg where both are known.
  const known = new Set(names.map((parts) => `${parts[0]} ${parts.at(-1)}`));
  for (const parts of names) {
    const [first = '', last = ''] = [parts[0], parts.at(-1)];
    const key = `${first} ${last}`.toLowerCase();
    const isName = parts.length > 1 && last.length >= 4 && /^\p{L}[\p{L}'’-]+$/u.test(last) && /^\p{L}[\p{L}'’.-]*$/u.test(first);
    if (!isName || seen.has(key)) continue;
    seen.add(key);
    const place = new RegExp(`(?<![\\p{L}\\p{N}])${RegExp.escape(first)}\\s+(\\p{Lu}[\\p{L}'’-]{3,})`, 'gu');
    mended = mended.replace(place, (found, word: string) => {
      // “Berg’s” is no misspelled “Berg”, nor is the “Bergs” of a German text.
      if (word === `${last}s`) return found;
      const whose = /['’]s?$/.exec(word)?.[0] ?? '';
      const surname = word.slice(0, word.length - whose.length);
      const isClose =
        surname.length >= 4 &&
        !known.has(`${first} ${surname}`) &&
        Math.abs(surname.length - last.length) <= 2 &&
        distance(surname, last) <= 2;
      return isClose ? `${first} ${last}${whose}` : found;
    });
  }
  return mended;
}

type CallRow = Partial<Pick<AccountCall, 'summary' | 'transcript' | 'txId'>> & { at: string; title?: string; url?: string };
const bareTitle = new RegExp(
  rawLines`
    ^(?:the |a )?(?:call|meeting|phone call|video call|demo|transcript|recording|untitled|zoom|teams|google meet)?
    (?: (?:call|meeting|notes|summary|transcript|recording))?$
  `,
  'i',
);

/** One row for each meeting of a day: a row that names none joins the one that does, and the fuller write-up stays. */
export function oneMeeting<Row extends CallRow>(rows: readonly Row[]): Row[] {
  const merged: Row[] = [];
  const days = new Map<string, { bare?: number; named?: number }>();
  const fold = (place: number, { summary = '', transcript, url }: Row): void => {
    const kept = merged[place]!;
    if (summary.length > (kept.summary ?? '').length) kept.summary = summary;
    kept.transcript ||= transcript;
    kept.url ||= url;
  };
  /** Each has a recording of its own, so these were two conversations. */
  const isOther = (place: number, { txId }: Row): boolean => Boolean(txId && merged[place]?.txId && merged[place].txId !== txId);
  for (const row of rows) {
    const of = days.get(day(row.at)) ?? {};
    days.set(day(row.at), of);
    const isBare = bareTitle.test(row.title?.trim() ?? '');
    if (isBare && of.named !== undefined && !isOther(of.named, row)) fold(of.named, row);
    else if (!isBare && of.bare !== undefined && !isOther(of.bare, row)) {
      const bare = merged[of.bare]!;
      merged[of.bare] = { ...row };
      fold(of.bare, bare);
      of.named ??= of.bare;
      delete of.bare;
    } else {
      const place = merged.push({ ...row }) - 1;
      if (isBare) of.bare ??= place;
      else of.named ??= place;
    }
  }
  return merged;
}
