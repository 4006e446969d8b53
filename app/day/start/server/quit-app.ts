import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { stop } from '#core/server/restart.ts';
import type { ToShell } from '#core/shared/shell.ts';
import { quitApp, shutdown } from '../shared/quit.ts';

/**
 * Asks the shell that started this server to quit the app; false when there is none that hears it. To end the server itself
 * would not do: the shell takes that for a crash and starts it again.
 */
export function askAppToQuit(own: { parentPort?: { postMessage?(message: ToShell): void } | null }): boolean {
  try {
    if (!own.parentPort?.postMessage) return false;
    own.parentPort.postMessage({ __zvQuit: 1 });
    return true;
  } catch {
    return false;
  }
}

export const quitRoutes: Answered[] = [
  answer(quitApp, {}, () => (askAppToQuit(process as object) ? { ok: true } : refuse(409, 'No desktop app runs around this server.'))),
  answer(shutdown, {}, (_, app, { res }) => {
    const end = app.use(stop);
    if (!end) return refuse(409, 'The desktop app looks after this server: quit that instead.');
    res.once('close', end);
    return { ok: true };
  }),
];
