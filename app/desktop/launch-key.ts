import type { PageRequest, WebSession } from './platform.ts';
import { isOwn, messageOf, ownOrigins, type Shell } from './shell.ts';

/** Gives the app's pages the key that the server asks for, and no page from elsewhere that a window may show. */
export function _armLaunchKey(shell: Pick<Shell, 'key' | 'port'>, session: WebSession): void {
  try {
    session.addHeaders(ownOrigins(shell), (request) => (_keyFor(shell, request) ? { 'X-ZV-Key': shell.key } : undefined));
  } catch (error) {
    console.error(`[launch-key] could not arm the session: ${messageOf(error)}`);
  }
}

export function _keyFor(shell: Pick<Shell, 'port'>, { page, frame, referrer }: PageRequest): boolean {
  if (page === undefined) return !referrer || isOwn(shell, referrer);
  // The app prints from pages that are data or files. A frame from elsewhere gets nothing for the page it stands in.
  const isLocal = !page || /^(about:blank$|data:|file:)/.test(page);
  return (isLocal || isOwn(shell, page)) && (!frame || !/^https?:/.test(frame) || isOwn(shell, frame));
}
