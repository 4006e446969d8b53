import type { App } from '#core/server/app.ts';
import { isTimeUp, pause } from '#core/server/pause.ts';

/** Does the same with each item, as many in one transaction as fit a step: one for each write would take several times as long. */
export async function writeEach<Item>({ store }: App, items: readonly Item[], write: (item: Item) => void): Promise<void> {
  for (let at = 0; at < items.length;) {
    await pause();
    store.sideTransaction(() => {
      do write(items[at++]!);
      while (at < items.length && !isTimeUp());
    });
  }
}
