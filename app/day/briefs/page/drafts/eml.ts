/** A draft as a file that the user's mail program opens for sending, where the app can't send by itself. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { saveEml } from '#book/record-page/shared/report-routes.ts';
import { handOffDraft } from '#outreach/automations/shared/routes.ts';
import { trackingMint } from '#outreach/tracking/shared/tracking.ts';
import type { MailToHandOver } from '../../shared/send-draft.ts';

const CRLF = '\r\n';

/** A subject for one header line: as it is, or as an encoded word where it holds more than ASCII. */
export function headerSubject(subject: string): string {
  const line = subject.replace(/[\r\n]+/g, ' ').trim();
  // eslint-disable-next-line no-control-regex -- ASCII is just that
  if (/^[\x00-\x7f]*$/.test(line)) return line;
  const bytes = Array.from(new TextEncoder().encode(line), (byte) => String.fromCharCode(byte));
  return `=?UTF-8?B?${btoa(bytes.join(''))}?=`;
}

export function emlName(person: string): string {
  const stem = (person || 'followup').replace(/\s+/g, '_').replace(/[^\p{L}\p{M}\p{N}_-]/gu, '');
  return `${stem || 'followup'}_followup.eml`;
}

const look = "font-family:-apple-system,'Segoe UI',Helvetica,Arial,sans-serif;color:#1a1a1a;line-height:1.6;margin:0;padding:16px";

/** Saves the mail into the app's `out` folder, which then opens. Throws when it can't be saved. */
export async function _briefDownloadDraftEml(
  to: string,
  subject: string,
  html: string,
  name: string,
  answers?: MailToHandOver['answers'],
): Promise<void> {
  const address = to.replace(/[\r\n]+/g, ' ').trim();
  const tracked = await ask(trackingMint, { to: address ? [address] : [], subject, html, via: 'eml' });
  const body = tracked.ok ? tracked.html : html;
  // The file stays in the thread that it answers, and the open composer in its own.
  const { _zvReplyRef } = on;
  on._zvReplyRef = answers ?? null;
  const identity = on._zvEmlIdentityHeaders(CRLF);
  on._zvReplyRef = _zvReplyRef;
  const eml = [
    `Subject: ${headerSubject(subject)}`,
    identity + 'X-Unsent: 1',
    'MIME-Version: 1.0',
    ...(address ? [`To: ${address}`] : []),
    'Content-Type: text/html; charset=utf-8',
    '',
    `<!doctype html><html><body style="${look}">${body}</body></html>`,
  ].join(CRLF);
  const saved = await ask(saveEml, { filename: emlName(name), eml, openFolder: true });
  if (!saved.ok) throw new Error(saved.error);
}

/** The same for a draft: it leaves the lists, for it is in the user's hands now. */
export async function handOver(id: string, { to, subject, html, name, answers }: MailToHandOver): Promise<void> {
  await _briefDownloadDraftEml(to, subject, html, name, answers);
  await ask(handOffDraft, { id });
  showToast({ kind: 'info', title: '.eml draft saved — open it in your mail app' });
}
