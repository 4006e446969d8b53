import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { behindTheScenes, eachInSteps, pause } from '#core/server/pause.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import type { ScanProgress } from '../../shared/commerce.ts';
import { isCommerce, readCommerce } from './read-mail.ts';

/** The reading of all mail for what was bought and what is to be paid. One runs at a time. */
export interface CommerceScan {
  start(): void;
  status(): { busy: boolean; progress?: ScanProgress };
}
export const commerceScan: Service<CommerceScan> = service('the scan for orders and bills');

const bodiesAtOnce = 20;

export function makeCommerceScan(app: App): CommerceScan {
  const { store } = app;
  let busy = false;
  let progress: ScanProgress | undefined;
  const count = (): Pick<ScanProgress, 'orders' | 'bills'> => ({ orders: store.count('mail_order'), bills: store.count('mail_bill') });

  async function run(): Promise<void> {
    const fitting: string[] = [];
    await eachInSteps(await app.use(mailIndex).mails(), ({ tbl, dir, gone, subject, id }) => {
      if (tbl === 'email' && dir === 'in' && !gone && isCommerce(subject)) fitting.push(id);
    });
    // The newest stand first; an order's mails are read in the order in which they came.
    fitting.reverse();
    for (let from = 0; from < fitting.length; from += bodiesAtOnce) {
      for (const mail of store.findLeanIds('email', fitting.slice(from, from + bodiesAtOnce))) {
        await pause();
        await readCommerce(app, mail);
      }
      progress = { ...count(), error: '' };
    }
    progress = { ...count(), error: '' };
  }

  return {
    status: () => ({ busy, ...(progress && { progress }) }),
    start() {
      if (busy) return;
      busy = true;
      progress = { ...count(), error: '' };
      void behindTheScenes(run)
        .catch((error: unknown) => {
          app.log(`[life] the scan for orders and bills stopped: ${String(error)}`);
          progress = { ...count(), error: 'The mailbox could not be read to its end. Start the scan again.' };
        })
        .finally(() => (busy = false));
    },
  };
}
