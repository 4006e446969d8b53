import { wrap } from './handlers.ts';

/** Lists that a page, its cards and its side panels all read while they draw. */
const sharedPaths = [
  '/api/tracking/summary',
  '/api/contact-relationship',
  '/api/company-relationship',
  '/api/entity-types',
  '/api/entity/event',
  '/api/entity/partner',
  '/api/entity/contract',
  '/api/activities',
  '/api/company-contacts',
  '/api/company-deal-ratings',
  '/api/entity-emails/',
  '/api/entity/note?about=',
  '/api/auto-drafts',
  '/api/qa-draft',
  '/api/entity-opportunities/',
  '/api/saved-views',
];
const sharedFor = 1500;
export const isShared = (address: string): boolean => sharedPaths.some((path) => address.includes(path));

interface Read {
  startedAt: number;
  response: Promise<Response>;
}
const reads = new Map<string, Read>();

/** What was read before a write may be old: the next reader asks the server again. */
export function dropSharedReads(): void {
  reads.clear();
}

/** How often a write of this window began or ended. */
let writes = 0;
function noteWrite(): void {
  writes += 1;
  dropSharedReads();
}

/** Reads what a save may overtake: an answer from before it, which comes after it, would show what was. */
export async function readAfterWrites<Answer>(read: () => Promise<Answer>): Promise<Answer> {
  for (let tries = 1; ; tries += 1) {
    const before = writes;
    const answer = await read();
    if (writes === before || tries === 3) return answer;
  }
}

function forgetLater(address: string, read: Read): void {
  const forget = (): void => {
    setTimeout(() => {
      if (reads.get(address) === read) reads.delete(address);
    }, sharedFor);
  };
  read.response.then(forget, forget);
}

declare module './handlers.ts' {
  interface Handlers {
    fetch: typeof fetch;
  }
}

/** Readers of the same list within 1.5 s share one request; each gets a copy of the answer to read by itself. */
wrap('fetch', 'shared reads', (before) => async (input, init) => {
  const address = input instanceof Request ? input.url : String(input);
  const method = (init?.method ?? (input instanceof Request ? input.method : 'GET')).toUpperCase();
  if (method !== 'GET') {
    noteWrite();
    return before(input, init).finally(noteWrite);
  }
  if (!isShared(address)) return before(input, init);
  const known = reads.get(address);
  if (known && Date.now() - known.startedAt < sharedFor) return (await known.response).clone();
  const read = { startedAt: Date.now(), response: before(input, init) };
  reads.set(address, read);
  forgetLater(address, read);
  return (await read.response).clone();
});
