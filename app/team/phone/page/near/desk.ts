// The phone's way to its computer, and what it keeps for when that is out of reach.
import { request, type Route } from '#core/shared/route.ts';
import { newId } from '#core/shared/records.ts';
import type { Snapshot, Target } from '../../shared/near.ts';

const tokenKey = 'zv_lan';
const answerMs = 20_000;

/** Moves the token of a first visit out of the address and the history; gives the stored one. */
export function takeToken(): string | null {
  const address = new URL(location.href);
  const given = address.searchParams.get('lan');
  if (given !== null) {
    localStorage.setItem(tokenKey, given);
    address.searchParams.delete('lan');
    history.replaceState(null, '', address.pathname + address.search);
  }
  return localStorage.getItem(tokenKey);
}

export async function askDesk<Sent, Answer>(route: Route<Sent, Answer>, sent: Sent): Promise<Answer> {
  const { path, body } = request(route, sent);
  const headers = { 'X-ZV-Lan': localStorage.getItem(tokenKey) ?? '', 'content-type': 'application/json' };
  // A phone that leaves the wifi waits for minutes otherwise.
  const waiting = new AbortController();
  const timer = setTimeout(() => waiting.abort(), answerMs);
  const response = await fetch(path, { method: route.method, headers, body, signal: waiting.signal }).catch(() => {
    throw new Error('Your Mac doesn’t answer. Is it awake, and this phone on the same wifi?');
  });
  clearTimeout(timer);
  const answer = await response.json().catch(() => null);
  if (response.ok && answer && answer.ok !== false) return answer;
  const unexplained = response.status === 403 ? 'This phone is not paired — scan a fresh code on the Mac.' : `HTTP ${response.status}`;
  throw new Error(answer?.error || unexplained);
}

/** The words of a note that the computer has not confirmed yet; `key` stays theirs for as long as they do. */
export interface Draft {
  text: string;
  key: string;
}
const draftStart = 'zv_draft ';
const draftKey = ({ type, id }: Target): string => `${draftStart}${type} ${id}`;

export function keptDraft(target: Target): Draft | undefined {
  return JSON.parse(localStorage.getItem(draftKey(target)) ?? 'null') ?? undefined;
}

export function keepDraft(target: Target, text: string): Draft {
  const draft = { text, key: newId('', 16) };
  localStorage.setItem(draftKey(target), JSON.stringify(draft));
  return draft;
}

export const dropDraft = (target: Target): void => localStorage.removeItem(draftKey(target));

/** Every note that was begun and not saved. */
export function keptDrafts(): (Target & Draft)[] {
  const keys = Object.keys(localStorage).filter((key) => key.startsWith(draftStart));
  return keys.flatMap((key) => {
    const [type, id] = key.slice(draftStart.length).split(' ');
    const target = { type, id } as Target;
    return { ...target, ...keptDraft(target)! };
  });
}

function done<Result>(asked: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    asked.addEventListener('success', () => resolve(asked.result));
    asked.addEventListener('error', () => reject(asked.error));
  });
}

async function shelf(mode: IDBTransactionMode): Promise<IDBObjectStore> {
  const opening = indexedDB.open('zv_near', 1);
  opening.addEventListener('upgradeneeded', () => opening.result.createObjectStore('kv'));
  return (await done(opening)).transaction('kv', mode).objectStore('kv');
}

/** A phone that keeps nothing, as in a private tab, still works while its computer answers. */
export function keptSnapshot(): Promise<Snapshot | undefined> {
  return shelf('readonly')
    .then((store) => done(store.get('snapshot')))
    .catch(() => undefined);
}

export function keepSnapshot(snapshot: Snapshot): Promise<unknown> {
  return shelf('readwrite')
    .then((store) => done(store.put(snapshot, 'snapshot')))
    .catch(() => undefined);
}
