import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { lockNow, lockState, removePassphrase, setPassphrase, unlock } from '../shared/lock.ts';

const whileLocked = { whileLocked: true };
const refused = (error: string): { ok: false; error: string } => ({ ok: false, error });

export const lockRoutes: Answered[] = [
  answer(lockState, {}, (_, { config }) => ({ ok: true, hasPassphrase: config.hasPassphrase(), locked: config.isLocked() }), whileLocked),
  answer(
    unlock,
    { passphrase: z.string() },
    async ({ passphrase }, { config }) => ((await config.unlock(passphrase)) ? { ok: true } : refused('That passphrase is wrong.')),
    whileLocked,
  ),
  answer(
    lockNow,
    {},
    (_, { config, broadcast }) => {
      if (!config.hasPassphrase()) return refused('Set a passphrase first; without one nothing can be locked.');
      broadcast({ type: 'app_lock' });
      config.lock();
      return { ok: true };
    },
    whileLocked,
  ),
  answer(
    setPassphrase,
    { passphrase: z.string(), current: z.string().optional() },
    ({ passphrase, current }, { config }) => config.setPassphrase(passphrase, current),
    whileLocked,
  ),
  answer(removePassphrase, { current: z.string() }, ({ current }, { config }) => config.removePassphrase(current), whileLocked),
];
