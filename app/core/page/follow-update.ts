import { holdsTyped } from './leaving.ts';

/** Its name changes with every build, for it names all that it loads. */
const entry = (): string => document.querySelector<HTMLScriptElement>('script[type=module][src]')?.src ?? '';

async function isOutdated(): Promise<boolean> {
  const answer = entry() ? await fetch(entry(), { cache: 'no-store' }).catch(() => undefined) : undefined;
  return answer?.status === 404;
}

/**
 * The app may have been updated beneath a window that stood open: screens that it never showed are gone from the server, and no
 * "Try again" brings them. It is loaded anew, once nothing typed would be lost.
 */
export async function followUpdate(): Promise<void> {
  if ((await isOutdated()) && !holdsTyped()) location.reload();
}
addEventListener('vite:preloadError', () => void followUpdate());
