export interface Memo {
  <Value>(key: string, ttlMs: number, work: () => Value | Promise<Value>): Promise<Value>;
  forget(key: string): void;
  size(): number;
}

/** Keeps what takes long to find out, for a time; callers who come together share one look, and no failure is kept. */
export function makeMemo(): Memo {
  const kept = new Map<string, { at: number; value: unknown }>();
  const running = new Map<string, Promise<unknown>>();
  const memo = <Value>(key: string, ttlMs: number, work: () => Value | Promise<Value>): Promise<Value> => {
    const known = kept.get(key);
    if (known && Date.now() - known.at < ttlMs) return Promise.resolve(known.value as Value);
    const under = running.get(key);
    if (under) return under as Promise<Value>;
    const started = Promise.resolve().then(work);
    running.set(key, started);
    return started
      .then((value) => {
        kept.set(key, { at: Date.now(), value });
        return value;
      })
      .finally(() => running.delete(key));
  };
  return Object.assign(memo, { forget: (key: string) => void kept.delete(key), size: () => kept.size });
}
