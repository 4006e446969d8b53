import type { NotSent } from '../../shared/outgoing.ts';
import { isHostOf } from '../../shared/providers.ts';
import { howToLetIn } from '../imap/refusal.ts';

/** What the status of a mail service's failure says of the message. */
export function outcomeOf(status: number): Pick<NotSent, 'outcome' | 'isOffline' | 'isShut'> {
  if (status === 401) return { outcome: 'later', isOffline: true, isShut: true };
  if (status === 429 || status === 503) return { outcome: 'later', isOffline: true };
  return status >= 500 ? { outcome: 'unknown' } : {};
}

/** Why an SMTP server refused, for the user; the server's own words stay in the sentence. */
export function _smtpWhy(code: string, line = '', host = ''): string {
  const words = line.replace(/[\r\n]+/g, ' ').trim();
  const said = words && `: ${words}`;
  switch (code) {
    case '535':
      return badSignIn(said, host);
    case '534':
      return `The server wants an app password rather than the account password${said}.`;
    case '530':
      return `The server asked for authentication before it would send${said}.`;
    case '421':
    case '452':
    case '454':
      return `The mail server is throttling, not refusing the password${said} — wait a few minutes and try again.`;
    default:
      return `Auth failed (${code})${said}`;
  }
}

function badSignIn(said: string, host: string): string {
  if (isHostOf('google', host)) {
    return `Google refused the sign-in${said} — two things give this: (1) IS THIS ADDRESS AN ALIAS? An alias has no mailbox and no password of its own, so put the real account that owns it in “Sign in as”. (2) It has to be a 16-character app password, not the account password.`;
  }
  if (isHostOf('microsoft', host)) {
    return `Microsoft refused the sign-in${said} — work and school accounts have basic authentication switched off, so an app password cannot work here; connect Outlook with the Microsoft sign-in button instead.`;
  }
  return `The mail server refused the sign-in${said} — ${howToLetIn(host) || 'check the username and password it was given.'}`;
}
