import { afterAll, vi } from 'vitest';

// What a test waits for may take a second or more on a machine that does much else.
const { waitFor } = vi;
vi.waitFor = (work, options) => waitFor(work, typeof options === 'number' ? options : { timeout: 60_000, ...options });

// The server's files share a process, and each must find its clock, time zone and functions as they are. A page is opened anew.
if (!('document' in globalThis))
  afterAll(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    vi.unstubAllGlobals();
  });
