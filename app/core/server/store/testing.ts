import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { Store } from '../store.ts';
import { openStore, type StoreSettings } from './open.ts';

/** A real store in a folder of its own; both go when the test ends. */
export function openTestStore(settings?: StoreSettings): Store {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-store-'));
  const store = openStore(folder, settings);
  onTestFinished(() => {
    store.close();
    rmSync(folder, { recursive: true, force: true });
  });
  return store;
}
