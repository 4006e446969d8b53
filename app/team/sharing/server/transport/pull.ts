import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Config } from '#core/shared/config.ts';
import type { TransportRecord } from '../../shared/transport.ts';
import { shareKeys, type PullOptions, type Transport } from '../door.ts';
import { _e2eUnwrap } from '../sealing/envelope.ts';
import { _shareHubPullRaw, readOldest } from './hubs.ts';
import { _transportHeld, isHandled, type Ledger } from './ledger.ts';
import { Pace } from './pace.ts';
import { _transportAckSend } from './release.ts';

export function unwrap(record: TransportRecord, { e2ePrivKey, e2ePrevKeys = [] }: Config, failed?: (why: string) => void): TransportRecord {
  const retired = e2ePrevKeys.map(({ priv }) => priv);
  return _e2eUnwrap(record, e2ePrivKey, retired, failed);
}

/** One that names another computer of the same address is left on the hub for it. */
export function isForThisInstall({ toInstallId }: TransportRecord, { installId }: Config): boolean {
  return !toInstallId || toInstallId === installId;
}

/** `beside` is work that every pull sets going and none waits for. */
export function makePull(app: App, ledger: Ledger, beside: () => Promise<unknown>): Pick<Transport, 'shareHubPull' | '_hubPullWake'> {
  const pace = new Pace();
  const toldUnreadable = new Set<string>();
  /** Need not be sent again: handled records that stay, as shares do, those that no key here opens, and those for another computer. */
  const staying = new Set<string>();
  /** The records of the last pull, without what is sealed in them. */
  let last: TransportRecord[] = [];
  let lastKeys = new Set<string | undefined>();
  let [isPulling, lastSkipped] = [false, 0];

  function _transportFresh(records: TransportRecord[], seen: ReadonlySet<string>): TransportRecord[] {
    const fresh = records.filter((record) => !isHandled(app, record, seen));
    const skipped = records.length - fresh.length;
    if (skipped && skipped !== lastSkipped)
      app.log(`[share] ${skipped} transport record(s) already handled — not reprocessing (oldest stay in RTDB; see /api/share/outbox)`);
    lastSkipped = skipped;
    return fresh;
  }

  async function opened(records: TransportRecord[]): Promise<TransportRecord[]> {
    const config = app.loadConfig();
    const all: TransportRecord[] = [];
    await eachInSteps(records, (record) => {
      const failed = (why: string): void => {
        if (record._k) staying.add(record._k);
        if (toldUnreadable.has(`${record.id}|${record.fromEmail}`)) return;
        toldUnreadable.add(`${record.id}|${record.fromEmail}`);
        app.log(`[e2e] a shared record from ${record.fromEmail || 'someone'} could not be opened on this machine: ${why}`);
      };
      all.push(unwrap(record, config, failed));
    });
    return all;
  }

  /** The pull that first brings a record never releases it: only a later one does, once it was handled. */
  function settle(records: TransportRecord[], seen: ReadonlySet<string>): void {
    const held: string[] = [];
    for (const record of records) {
      if (_transportHeld(app, record, seen)) held.push(record._k!);
      else if (record._k && isHandled(app, record, seen)) staying.add(record._k);
    }
    void _transportAckSend(app, held);
  }

  async function read(address: string, options: PullOptions): Promise<TransportRecord[]> {
    await app.use(shareKeys)._e2eEnsureKeys();
    void beside().catch(() => {});
    if (options.all || options.ownerSecret) return _shareHubPullRaw(app, address, options);
    const [config, seen] = [app.loadConfig(), await ledger._transportSeen()];
    const handled = last.filter((record) => isHandled(app, record, seen));
    const except = [...staying, ...handled.flatMap(({ _k }) => _k ?? [])];
    const { records } = await readOldest(app, address, { ...options, except });
    const own = records.filter((record) => isForThisInstall(record, config));
    for (const record of records) if (record._k && !own.includes(record)) staying.add(record._k);
    settle([...handled, ...own], seen);
    last = own.map((record) => ({ ...record, e2e: undefined }));
    return _transportFresh(own, seen);
  }

  async function gated(address: string): Promise<TransportRecord[]> {
    if (isPulling || !pace.admits(app.now(), app.loadConfig())) return [];
    isPulling = true;
    let hasNews = false;
    try {
      const fresh = await read(address, {});
      // What can't be opened or filed comes with every pull, and must not keep them quick.
      hasNews = fresh.some(({ _k }) => !lastKeys.has(_k));
      lastKeys = new Set(fresh.map(({ _k }) => _k));
      return await opened(fresh);
    } finally {
      pace.pulled(hasNews, app.now(), app.loadConfig());
      isPulling = false;
    }
  }

  return {
    shareHubPull: async (address, options = {}) =>
      Object.values(options).some(Boolean) ? opened(await read(address, options)) : gated(address),
    _hubPullWake: () => pace.wake(),
  };
}
