// Once it was open on a phone, the check-in page opens there without a connection too, as the service gave it last.
import type { CheckinPage } from '../../shared/evening/hosted.ts';

const prefix = 'check-in page ';
/** An evening is long over by then, and who came to it is nobody's business any more. */
const keptMs = 7 * 24 * 3_600_000;

interface Kept {
  at: number;
  page: CheckinPage;
}

function read(place: string): Kept | undefined {
  try {
    return (JSON.parse(localStorage.getItem(prefix + place) ?? 'null') as Kept | null) ?? undefined;
  } catch {
    return undefined;
  }
}

/** Keeps the page in place of its last state, and lets go of those of earlier evenings. */
export function keepPage(place: string, page: CheckinPage): void {
  try {
    for (const key of Object.keys(localStorage)) {
      const isOld = key.startsWith(prefix) && !(Date.now() - (read(key.slice(prefix.length))?.at ?? 0) < keptMs);
      if (isOld) localStorage.removeItem(key);
    }
    localStorage.setItem(prefix + place, JSON.stringify({ at: Date.now(), page } satisfies Kept));
  } catch {
    // A private window keeps nothing.
  }
}

export const keptPage = (place: string): CheckinPage | undefined => read(place)?.page;

/** Keeps the document itself, which is the same for every host, and has the browser show it where the service can't be reached. */
export async function keepDocument(): Promise<void> {
  try {
    await navigator.serviceWorker.register('../checkin-sw.js', { scope: './' });
    await (await caches.open('check-in')).add(location.pathname);
  } catch {
    // A browser that allows none of this opens the page with a connection alone.
  }
}
