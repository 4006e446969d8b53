import { phrase } from '#core/shared/phrase.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Filed, SupportRequest } from './support.ts';

export const LINES = 400;

const opening = /^\s*(?:please )?(?:send|submit|share|attach|upload)\b[^.?!:]{0,40}?\blogs?\b[\s:.,;-]*/i;
const addressee = /^to\s+(?:the\s+)?(?:zovira\s+)?(?:support|zovira)\b[\s:.,;-]*/i;

/** Whether a text asks for the log to be sent, and not how that is done. */
export function isLogAsk(text: string): boolean {
  return opening.test(text);
}

/** What such a text says besides. */
export function noteOf(text: string): string {
  return text.replace(opening, '').replace(addressee, '').replace(/\s+/g, ' ').trim();
}

/** Where a report comes from. */
export interface Origin {
  page: string;
  version: string;
  agent: string;
}

export function originLines({ page, version, agent }: Origin): string[] {
  return [`Page: ${page || '(unknown)'}`, `Version: ${version}`, `Agent: ${agent}`];
}

export function payload(wholeNote: string, origin: Origin): SupportRequest {
  const note = wholeNote.slice(0, 2000);
  return {
    type: 'issue',
    subject: `App log from the Support chat${phrase(': ', note)}`.slice(0, 180),
    page: origin.page,
    details: ['Sent from the Support chat, with the app log.', '', `Note: ${note || '(none)'}`, ...originLines(origin)].join('\n'),
    includeLog: true,
    logLines: LINES,
  };
}

/** Says whether the log has arrived, and whether anything left the computer. */
export function outcome(answer: Filed | Refused | undefined, error = ''): { ok: boolean; text: string } {
  const failed = (text: string) => ({ ok: false, text });
  if (!answer || error)
    return failed(
      `Could not send the log${phrase(': ', error)}. Nothing left this computer. Try again, or use Help > Open log folder and email the file.`,
    );
  if (!answer.ok) return failed(`Could not send the log: ${answer.error || 'the app refused it'}. Nothing left this computer.`);
  if (answer.lacksAddress)
    return failed(
      'Saved on this computer, but not sent: no address of support is set. Enter it on the Support page, then send the log again.',
    );
  if (!answer.emailed)
    return failed(
      'Saved on this computer, but the mail relay could not be reached, so it has NOT reached zovira support yet. Try again in a minute.',
    );
  return {
    ok: true,
    text: `Sent. The last ${LINES} lines of the app log are with zovira support${phrase(' (request ', answer.ticket.id, ')')}.`,
  };
}
