/** Keeps what is recorded in the browser's own store until the server has it, so that no crash or restart loses a call. */
import type { CallContext } from './sending.ts';

const store = 'zovira-calls';
const folder = '/kept-calls/';
const about = 'x-call';

export interface KeptCall {
  id: string;
  ext: string;
  title: string;
  context: CallContext;
  audio: Blob;
}

const lockOf = (id: string): string => `call ${id}`;

/** Takes a call for this window, for as long as that is there; false where another has it. */
export function claim(id: string): Promise<boolean> {
  return new Promise((answer) => {
    const whileOpen = new Promise<void>(() => {});
    navigator.locks
      .request(lockOf(id), { ifAvailable: true }, (lock) => {
        answer(lock !== null);
        return lock ? whileOpen : undefined;
      })
      .catch(() => answer(false));
  });
}

const meetingLock = 'meeting ';
const ownMeetings = new Set<string>();

/** Takes a live meeting for this window to record; false where another window records it. */
export async function takeMeeting(sessionId: string): Promise<boolean> {
  if (!ownMeetings.has(sessionId) && !(await claim(meetingLock + sessionId))) return false;
  ownMeetings.add(sessionId);
  return true;
}

/** Whether some window records a live meeting, or has. */
export async function isMeetingTaken(sessionId: string): Promise<boolean> {
  const { held = [] } = await navigator.locks.query();
  return held.some(({ name }) => name === lockOf(meetingLock + sessionId));
}

/** One write after another, so that nothing is kept of a call that was let go. */
let last: Promise<unknown> = Promise.resolve();
function inTurn(work: () => Promise<void>): Promise<void> {
  const done = last.then(work);
  last = done.catch((error: unknown) => console.warn('[calls] not kept:', error));
  return done;
}

export function keepPiece({ id, audio, ...call }: KeptCall, at: number): Promise<void> {
  const headers = { [about]: encodeURIComponent(JSON.stringify(call)) };
  return inTurn(async () => {
    const cache = await caches.open(store);
    await cache.put(`${folder}${id}/${String(at).padStart(6, '0')}`, new Response(audio, { headers }));
  });
}

async function piecesOf(cache: Cache): Promise<Map<string, Request[]>> {
  const all = (await cache.keys()).toSorted((a, b) => a.url.localeCompare(b.url));
  return Map.groupBy(all, ({ url }) => new URL(url).pathname.slice(folder.length).split('/')[0] ?? '');
}

export function forgetCall(id: string): Promise<void> {
  return inTurn(async () => {
    const cache = await caches.open(store);
    for (const piece of (await piecesOf(cache)).get(id) ?? []) await cache.delete(piece);
  });
}

/** The calls that a window left behind when it went; each is this window's from now on. */
export async function leftBehind(): Promise<KeptCall[]> {
  const cache = await caches.open(store);
  const left: KeptCall[] = [];
  for (const [id, pieces] of await piecesOf(cache)) {
    if (!(await claim(id))) continue;
    const answers = (await Promise.all(pieces.map((piece) => cache.match(piece)))).filter((found) => found !== undefined);
    const call = JSON.parse(decodeURIComponent(answers.at(-1)?.headers.get(about) ?? '%7B%7D')) as Omit<KeptCall, 'id' | 'audio'>;
    left.push({ ...call, id, audio: new Blob(await Promise.all(answers.map((answer) => answer.blob()))) });
  }
  return left;
}
