import type { Platform, Question, Updater } from './platform.ts';
import { messageOf } from './shell.ts';

const everyMs = 6 * 60 * 60 * 1000;

/** The version that the user put off. It is installed when the app ends, and offered again only when they ask. */
const putOff = new WeakMap<Updater, string>();

/** Keeps the installed app current by itself, and offers a restart once a new version is there. */
export function initAutoUpdate(platform: Platform, found: (version: string) => unknown): void {
  const { updater } = platform;
  if (!updater) return;
  updater.workAlone();
  updater.events.on('error', (error) => console.log(`[updater] ${error.message}`));
  updater.events.on('available', (version) => {
    console.log(`[updater] update available: ${version}`);
    found(version);
  });
  updater.events.on('none', () => console.log('[updater] up to date'));
  let isOffered = false;
  updater.events.on('downloaded', async (version) => {
    // Each check tells of the same download again, also while nobody is there to answer.
    if (isOffered || putOff.get(updater) === (version ?? '')) return;
    isOffered = true;
    const pressed = await platform.ask({
      kind: 'info',
      title: 'Update ready',
      message: `A new version of zovira${version ? ` (${version})` : ''} has been downloaded.`,
      detail: 'Restart to apply it. Your data is untouched.',
      buttons: ['Restart now', 'Later'],
    });
    isOffered = false;
    if (pressed === 0) updater.restart();
    else putOff.set(updater, version ?? '');
  });
  const check = (): void => void updater.check().catch((error: unknown) => console.log(`[updater] check failed: ${messageOf(error)}`));
  check();
  setInterval(check, everyMs).unref();
}

/** The words of the browser's network and of Node's for a computer that reaches nobody. */
const isOffline = /net::ERR_(INTERNET|NETWORK|NAME|ADDRESS|CONNECTION)_|ENOTFOUND|EAI_AGAIN|ENETUNREACH/;
function whyNot(error: unknown): string {
  const message = messageOf(error);
  return isOffline.test(message) ? 'There is no connection to the internet right now.' : message;
}

/** The user asks for a check, and is told its first outcome. */
export async function manualUpdateCheck(platform: Platform): Promise<void> {
  const { updater, version } = platform;
  if (!updater) {
    return void platform.ask({
      kind: 'info',
      message: 'Updates are only available in the installed app.',
      detail: 'You are running a dev build.',
    });
  }
  putOff.delete(updater);
  const { events } = updater;
  const outcome = new Promise<Question>((tell) => {
    events.once('available', () =>
      tell({
        kind: 'info',
        message: 'An update is available.',
        detail: 'It is downloading now — you will be prompted to restart when it is ready.',
      }),
    );
    events.once('none', () => tell({ kind: 'info', message: 'You are up to date.', detail: `zovira ${version} is the latest version.` }));
    const failed = (error: unknown): void => tell({ kind: 'error', message: 'Could not check for updates.', detail: whyNot(error) });
    events.once('error', failed);
    updater.check().catch(failed);
  });
  await platform.ask(await outcome);
}
