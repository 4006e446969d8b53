let shown: Promise<void> | undefined;

/** Covers the page with the lock, once: a successful unlock loads the page anew. */
export function _lockShowOverlay(): Promise<void> {
  return (shown ??= import('./lock-screen.ts').then(({ drawLock }) => drawLock()));
}
