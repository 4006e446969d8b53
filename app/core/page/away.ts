import { version } from '#core/shared/server.ts';
import { lineText, pulse, writeLine } from './footer-line.ts';
import { _zvFooterPin } from './status-line.ts';
import { dismissToast, showToast } from './toast.ts';

const notice = 'awayNotice';
const inFooter = 'not connected';
/** Most breaks of the event stream are over sooner. */
const graceMs = 800;
let timer: ReturnType<typeof setTimeout> | undefined;
let wasStopped = false;

async function tellIfAway(): Promise<void> {
  const answers = await fetch(version.path).then(
    () => true,
    () => false,
  );
  if (answers) timer = undefined;
  if (!timer || wasStopped) return;
  const title = 'zovira can’t read or save anything right now';
  showToast({
    id: notice,
    kind: 'warning',
    persistent: true,
    title,
    msg: 'What you typed stays where it is. Save it once this notice has gone.',
  });
  _zvFooterPin(inFooter, 'var(--amber)');
  pulse('error');
}

/** The event stream broke. Says so once, if the server is gone indeed. */
export function serverLost(): void {
  timer ??= setTimeout(tellIfAway, graceMs);
}

/** The user ended the server from this page, which says so itself. */
export function serverStopped(): void {
  wasStopped = true;
}

/**
 * The server is there again: what the page in view could not show without it, also behind its tabs, is read now as if the
 * user had pressed "Try again". Other pages are drawn when they come into view.
 */
export function serverFound(): void {
  clearTimeout(timer);
  timer = undefined;
  wasStopped = false;
  dismissToast(notice);
  if (lineText() === inFooter) {
    writeLine('ready');
    pulse();
  }
  for (const again of document.querySelectorAll<HTMLElement>('[data-again]'))
    if ((again.closest('.panel') ?? again).checkVisibility()) again.click();
}
