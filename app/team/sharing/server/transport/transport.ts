import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _transportActive } from '../../shared/transport-settings.ts';
import { plainAddress, type TransportRecord } from '../../shared/transport.ts';
import { shareKeys, transport, type Transport } from '../door.ts';
import { askRelay } from './calls.ts';
import { isHandled, ledgerId, makeLedger } from './ledger.ts';
import { floorMs } from './pace.ts';
import { makePlatformConfig } from './platform.ts';
import { makePull } from './pull.ts';
import { makePush } from './push.ts';

export function makeTransport(app: App): Transport {
  const kinds = new Map(app.gather('transportKinds').flatMap((brought) => Object.entries(brought)));
  const _ensurePlatformConfig = makePlatformConfig(app);
  const ledger = makeLedger(app);
  const { push, flush } = makePush(app);
  let chores: Promise<unknown> = Promise.resolve();
  const pull = makePull(app, ledger, () => (chores = Promise.allSettled([app.use(shareKeys).publish(), flush()])));
  const toldUnfiled = new Set<string>();
  const followed = new Map<string, string>();
  let taking: Promise<unknown> = Promise.resolve();

  const follow: Transport['follow'] = async ({ fromWas = [], fromEmail, fromInstallId = '' }) => {
    const [to, own] = [plainAddress(fromEmail), plainAddress(app.loadConfig().userEmail)];
    for (const from of fromWas.map(plainAddress)) {
      // This computer's user may have moved at another one of theirs first.
      if (!to || !from || from === own || followed.get(from) === to) continue;
      for (const moved of app.gather('addressMoved')) await moved({ from, to, installId: fromInstallId, isOwn: false }, app);
      followed.set(from, to);
    }
  };

  /** It is written first and marked after, so that a stop between the two loses nothing. */
  async function file(record: TransportRecord): Promise<void> {
    if (record._e2eSealed || isHandled(app, record, await ledger._transportSeen())) return;
    try {
      // What it brings is understood under the new address.
      await follow(record);
      await kinds.get(record.kind)?.take(record, app);
      await ledger._transportMarkSeen(ledgerId(record));
    } catch (error) {
      if (!toldUnfiled.has(record.id)) app.log(`[share] a ${record.kind} record is not filed yet: ${reasonOf(error)}`);
      toldUnfiled.add(record.id);
    }
  }

  async function takeIn(fresh?: boolean): Promise<void> {
    if (!_transportActive(app.loadConfig())) return;
    await _ensurePlatformConfig();
    for (const record of await pull.shareHubPull(plainAddress(app.loadConfig().userEmail), { fresh })) {
      await file(record);
      await pause();
    }
    await chores;
  }

  return {
    ...ledger,
    ...pull,
    follow,
    _ensurePlatformConfig,
    async shareHubPush(record) {
      await _ensurePlatformConfig();
      const sent = await push(record);
      // An answer is likely to follow.
      pull._hubPullWake();
      return sent;
    },
    takeIn({ fresh } = {}) {
      const next = (): Promise<void> => takeIn(fresh);
      return (taking = taking.then(next, next));
    },
    async ask(purpose, op, sent) {
      await _ensurePlatformConfig();
      return askRelay(app, purpose, op, sent);
    },
  };
}

export function keepTakingIn(app: App): void {
  let trouble = '';
  app.every('the sharing transport', floorMs, () =>
    app
      .use(transport)
      .takeIn()
      .catch((error: unknown) => {
        if (reasonOf(error) !== trouble) app.log(`[share] the hub could not be read: ${reasonOf(error)}`);
        trouble = reasonOf(error);
      }),
  );
}
