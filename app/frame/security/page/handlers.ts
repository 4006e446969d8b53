/** Covers the page with the lock, once. */
export async function _lockShowOverlay(): Promise<void> {
  (await import('./lock-screen.ts')).drawLock();
}
