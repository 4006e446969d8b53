import { networkInterfaces } from 'node:os';
import type { Jobs } from './jobs.ts';

const lookEveryMs = 3000;
/** Names are found some moments after the network is there, and at times later still. */
const triesMs = [1000, 8000];

/** By which addresses this computer is on a network; empty without one. */
function ownAddresses(): string {
  const all = Object.values(networkInterfaces()).flatMap((addresses) => addresses ?? []);
  return all
    .flatMap(({ internal, address }) => (internal || /^(?:fe80:|169\.254\.)/i.test(address) ? [] : address))
    .toSorted()
    .join();
}

/** Tells at each look whether the computer has come to a network since the last one, or has woken up. */
export function makeNetworkWatch(addresses: () => string = ownAddresses): (now: number) => boolean {
  let [known, last] = [addresses(), 0];
  return (now) => {
    const [before, slept] = [known, last > 0 && now - last > 10 * lookEveryMs];
    [known, last] = [addresses(), now];
    return known !== '' && (slept || known !== before);
  };
}

/** What waits for the network goes on as soon as it is back. */
export function followNetwork(jobs: Jobs): void {
  const isBack = makeNetworkWatch();
  jobs.every('the look for a network', lookEveryMs, () => {
    if (isBack(Date.now())) for (const ms of triesMs) jobs.after('what waited for the network', ms, jobs.hurry);
  });
}
