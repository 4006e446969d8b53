// Whom a privacy request is about: who is found by what was typed, and all that is on file of the one who is meant.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { findable, searched } from '#core/shared/searched.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { areOthers } from '#book/contacts/shared/same-person.ts';
import type { Asked, PersonHit } from '../shared/privacy.ts';
import { people, type Person } from './people.ts';
import { ownLines } from './phones.ts';
import { namesakesOf, type Subject, subjectOf } from './subject.ts';

const mostHits = 25;
const wholeAddress = /^[^\s@]+@[^\s@]+\.[a-z]{2,}$/;

/** Who is looked for: typed, or copied from a letter ("Frau Anna Berg") or from a mail ("Berg, Anna <anna@…>"). */
function lookedFor(query: string): { email: string; wanted: string[][] } {
  const [{ email, name } = { email: query.trim().toLowerCase(), name: '' }] = query.includes('<') ? _emailHeaderAddrs(query) : [];
  const wordsOf = (text: string): string[] =>
    searched(withoutTitle(text.trim()))
      .split(/[\s,;]+/)
      .filter(Boolean);
  return { email, wanted: [wordsOf(email), wordsOf(name)].filter((words) => words.length > 0) };
}

const hitOf = ({ type, id, name, emails: [email = ''], company, title }: Person): PersonHit => ({ type, id, name, email, company, title });

/** An address that is on no record may still be named in mail. */
const bareAddress = (email: string): PersonHit => {
  const note = 'No record with this address. Mail and mentions are still searched.';
  return { type: 'address', id: '', name: '', email, company: '', title: '', note };
};

export async function findPeople(app: App, query: string): Promise<{ ok: true; hits: PersonHit[]; more: number }> {
  const { email: asked, wanted } = lookedFor(query);
  if (!wanted.length) return { ok: true, hits: [], more: 0 };
  const found: Person[] = [];
  await eachInSteps([...(await app.use(people).all()), ...(await app.use(people).further())], (person) => {
    // They may sign as Jurgen or Juergen who are on file as Jürgen.
    const haystack = findable(`${person.name} ${person.emails.join(' ')} ${person.company}`);
    if (wanted.some((words) => words.every((word) => haystack.includes(word)))) found.push(person);
  });
  const order = new Intl.Collator();
  const sorted = await sortInSteps(found, (a, b) => order.compare(a.name, b.name));
  const isOnFile = sorted.some(({ emails: [email] }) => email === asked);
  const first = wholeAddress.test(asked) && !isOnFile ? [bareAddress(asked)] : [];
  const hits = [...first, ...sorted.slice(0, mostHits).map(hitOf)].slice(0, mostHits);
  return { ok: true, hits, more: first.length + sorted.length - hits.length };
}

/** The person of one or several records, of an address, or of both. */
export interface Key extends Asked {
  ids?: readonly string[];
}

/** Whether somebody has an address of those who are meant, but is another person: a couple or a whole office may share one. */
function isSomebodyElse({ row }: Person, shared: readonly string[], meant: readonly Person[]): boolean {
  const bearers = meant.filter(({ emails }) => emails.some((address) => shared.includes(address)));
  return bearers.length > 0 && bearers.every((one) => areOthers(one.row, row));
}

/** The records that were asked for, and those of the same person. Null when there is nothing to look for. */
export async function resolve(app: App, { id, ids = [], email = '' }: Key): Promise<Subject | null> {
  const chosen = new Set([id, ...ids].filter(Boolean));
  const further = (await app.use(people).further()).filter((person) => chosen.has(person.id));
  const all = [...(await app.use(people).all()), ...further];
  const meant: Person[] = [];
  await eachInSteps(all, (person) => {
    if (chosen.has(person.id)) meant.push(person);
  });

  const asked = email.trim().toLowerCase();
  const wanted = new Set([asked, ...meant.flatMap(({ emails }) => emails)].filter(Boolean));
  const found: Person[] = [];
  /** Whose an address is as well. */
  const others = new Map<string, string>();
  await eachInSteps(all, (person) => {
    const shared = person.emails.filter((address) => wanted.has(address));
    const isSame = shared.includes(asked) || (shared.length > 0 && !isSomebodyElse(person, shared, meant));
    if (chosen.has(person.id) || isSame) found.push(person);
    else for (const address of shared) others.set(address, person.name);
  });

  const isTheirs = (address: string): boolean => !others.has(address);
  const own = found.map((person) => ({ ...person, emails: person.emails.filter(isTheirs) }));
  return subjectOf(own, [...wanted].filter(isTheirs), await ownLines(app, found, all), await namesakesOf(found, all), others);
}
