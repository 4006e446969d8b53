import { ask } from '#core/page/ask.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import { version } from '#core/shared/server.ts';
import { originLines, type Origin } from '../../shared/support-log.ts';
import { fileTicket } from '../../shared/support.ts';
import { _ZV_ERR } from '../errors.ts';

/** Empty when the server does not tell. */
export async function runningVersion(): Promise<string> {
  const answer = await ask(version, {});
  return 'version' in answer ? answer.version : '';
}

export async function originOf(page: string): Promise<Origin> {
  return { page, version: await runningVersion(), agent: navigator.userAgent };
}

/** Sends the report of an error that was offered, once. */
export async function _zvErrSend(index: number): Promise<void> {
  const item = _ZV_ERR.items[index];
  if (!item || item.sent) return;
  item.sent = true;
  dismissToast(`zvErr${index}`);
  const { where, at, page, msg, stack } = item;
  const facts = [`Where: ${where}`, `When: ${at}`, ...originLines(await originOf(page))];
  const filed = await ask(fileTicket, {
    type: 'bug',
    severity: 'error',
    subject: `Error report — ${msg.slice(0, 120)}`,
    page,
    details: ['Reported from the error prompt.', facts.join('\n'), `Message:\n${msg}`, `Stack:\n${stack || '(none)'}`].join('\n\n'),
    includeLog: true,
    logLines: 200,
  });
  item.sent = filed.ok;
  if (!filed.ok) return void showToast({ kind: 'error', title: 'Could not send the report', msg: filed.error });
  if (filed.emailed) showToast({ kind: 'success', title: 'Sent — thank you', msg: 'It reached the zovira support inbox with the log.' });
  else {
    const msg = 'Saved on this machine; the mail relay could not be reached, so it will need sending by hand.';
    showToast({ kind: 'warning', title: 'Kept, but not mailed', msg });
  }
}
