// Once it was open on a phone, the check-in page opens there without a connection too, as the service gave it last.
import type { CheckinPage } from '../../shared/evening/hosted.ts';

export function keepPage(place: string, page: CheckinPage): void {
  try {
    localStorage.setItem(place, JSON.stringify(page));
  } catch {
    // A private window keeps nothing.
  }
}

export function keptPage(place: string): CheckinPage | undefined {
  try {
    return (JSON.parse(localStorage.getItem(place) ?? 'null') as CheckinPage | null) ?? undefined;
  } catch {
    return undefined;
  }
}

/** Keeps the document itself, which is the same for every host, and has the browser show it where the service can't be reached. */
export async function keepDocument(): Promise<void> {
  try {
    await navigator.serviceWorker.register('../checkin-sw.js', { scope: './' });
    await (await caches.open('check-in')).add(location.pathname);
  } catch {
    // A browser that allows none of this opens the page with a connection alone.
  }
}
