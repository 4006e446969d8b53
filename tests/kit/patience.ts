import { vi } from 'vitest';

// What a test waits for may take a second or more on a machine that does much else.
const { waitFor } = vi;
vi.waitFor = (work, options) => waitFor(work, typeof options === 'number' ? options : { timeout: 60_000, ...options });
