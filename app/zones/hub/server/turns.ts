import { service, type Service } from '#core/server/feature.ts';

/** Runs `work` once all that was asked under the same key has ended, however it ended. */
export type InTurn = <Result>(key: string, work: () => Result | Promise<Result>) => Promise<Result>;
export const turns: Service<InTurn> = service('the turns of zones');

export function makeTurns(): InTurn {
  const last = new Map<string, Promise<unknown>>();
  return (key, work) => {
    const result = (last.get(key) ?? Promise.resolve()).then(work);
    const ended: Promise<unknown> = result.catch(() => {}).then(() => last.get(key) === ended && last.delete(key));
    last.set(key, ended);
    return result;
  };
}
