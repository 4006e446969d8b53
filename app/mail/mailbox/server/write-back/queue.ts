import type { App } from '#core/server/app.ts';

const quietMs = 1500;

/** Gathers entries and hands them on together, once none has come for a moment: a burst of clicks is one batch. */
export function makeQueue<Entry>(
  { after, now }: Pick<App, 'after' | 'now'>,
  name: string,
  flush: (entries: Entry[]) => Promise<void>,
): (entry: Entry) => void {
  let entries: Entry[] = [];
  let lastAt = 0;

  function wait(ms: number): void {
    after(name, ms, () => {
      const left = lastAt + quietMs - now();
      if (left > 0) return wait(left);
      const batch = entries;
      entries = [];
      return flush(batch);
    });
  }
  return (entry) => {
    lastAt = now();
    if (!entries.length) wait(quietMs);
    entries.push(entry);
  };
}
