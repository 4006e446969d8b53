import { service, type Service } from '#core/server/feature.ts';

/** Writes the draft for a person or a mail; whoever asks for the same one meanwhile, in another window or an agent, gets it too. */
export type WriteOnce = <Written>(key: string, write: () => Promise<Written>) => Promise<Written>;
export const writeOnce: Service<WriteOnce> = service('drafts that are being written');

export function makeWriteOnce(): WriteOnce {
  const underWay = new Map<string, Promise<unknown>>();
  return <Written>(key: string, write: () => Promise<Written>): Promise<Written> => {
    const known = underWay.get(key) as Promise<Written> | undefined;
    if (known) return known;
    const written = write().finally(() => underWay.delete(key));
    underWay.set(key, written);
    return written;
  };
}
