import type { App } from '#core/server/app.ts';
import { installIdentity } from '#frame/security/server/door.ts';
import { plainAddress, type RecipientKey, type TransportRecord } from '../../shared/transport.ts';
import { shareKeys } from '../door.ts';
import { _e2eWrap } from '../sealing/envelope.ts';
import { putOnHub } from './hubs.ts';

const heldMs = 30 * 86_400_000;

export interface Push {
  push(record: TransportRecord): Promise<{ waiting: boolean }>;
  /** Sends what waited for a key that is published now. */
  flush(): Promise<void>;
}

function keysFor({ toInstallId = '', toPub }: TransportRecord, published: RecipientKey[]): RecipientKey[] {
  if (toPub) return [{ installId: toInstallId, pub: toPub }];
  return toInstallId ? published.filter(({ installId }) => installId === toInstallId) : published;
}

export function makePush(app: App): Push {
  const { store } = app;
  const turns = new Map<string, Promise<unknown>>();

  /** What goes to one address leaves in the order it was given: an item must not overtake its room. */
  function inTurn<Result>(address: string, work: () => Promise<Result>): Promise<Result> {
    const done = (turns.get(address) ?? Promise.resolve()).then(work, work);
    turns.set(address, done);
    return done;
  }

  async function send(record: TransportRecord, published: RecipientKey[]): Promise<boolean> {
    const keys = keysFor(record, published);
    const sealed = keys.length ? _e2eWrap(record, keys, app.log) : undefined;
    if (sealed) await putOnHub(app, sealed);
    return Boolean(sealed);
  }

  async function hold(record: TransportRecord): Promise<void> {
    // A message to a room has one id for all its recipients.
    const [own, shared] = [record.id, `${record.id}|${record.toEmail}`];
    const isTaken = (store.get('e2e_outbox', own)?.record.toEmail ?? record.toEmail) !== record.toEmail;
    const last = Math.max(0, ...store.findLite('e2e_outbox', ['heldAt']).map(({ heldAt }) => Number(heldAt)));
    await store.put('e2e_outbox', { id: isTaken ? shared : own, record, heldAt: Math.max(app.now(), last + 1) });
  }

  /** Gives the address's keys. */
  async function sendHeld(address: string): Promise<RecipientKey[]> {
    const published = await app.use(shareKeys)._e2eFetchPubKeys(address);
    const held = published.length ? (await store.find('e2e_outbox')).filter(({ record }) => record.toEmail === address) : [];
    for (const { id, record } of held.sort((a, b) => a.heldAt - b.heldAt))
      if (await send(record, published)) await store.remove('e2e_outbox', id);
    return published;
  }

  return {
    push(given) {
      const toEmail = plainAddress(given.toEmail);
      return inTurn(toEmail, async () => {
        if (!toEmail) throw new Error('A share needs the address of its recipient.');
        const fromInstallId = await app.use(installIdentity)._ensureInstallId();
        const { userEmail, userName } = app.loadConfig();
        const record = { fromName: userName, ...given, toEmail, fromEmail: plainAddress(userEmail), fromInstallId };
        const waiting = !(await send(record, await sendHeld(toEmail)));
        if (waiting) await hold(record);
        return { waiting };
      });
    },
    async flush() {
      const addresses = new Set<string>();
      for (const { id, record, heldAt } of await store.find('e2e_outbox')) {
        if (app.now() - heldAt <= heldMs) addresses.add(record.toEmail);
        else {
          await store.remove('e2e_outbox', id);
          app.log(`[e2e] a share for ${record.toEmail} waited 30 days for their key and was dropped`);
        }
      }
      await Promise.allSettled([...addresses].map((address) => inTurn(address, () => sendHeld(address))));
    },
  };
}
