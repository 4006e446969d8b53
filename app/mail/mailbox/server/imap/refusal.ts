import { reasonOf as reasonInWords } from '#core/server/trouble.ts';
import { isHostOf } from '../../shared/providers.ts';

export interface Refusal {
  /** The server's words, on one line. */
  said: string;
  who: string;
  /** What to do; empty when nobody knows. */
  advice: string;
  known: boolean;
}

const alias =
  'if its password was changed, type the new one. Gmail and some others want an app password, not the account password; and if this address is an alias, put the real account that owns it into “Sign in as”.';
const busy = 'the server is busy; the next sync tries again.';

/** What servers say when they refuse a sign-in, and what helps. */
const IMAP_WHY: readonly (readonly [RegExp, string])[] = [
  [
    /application-specific password|app(?:lication)? password/i,
    'the server wants an app password; make one in the security settings of the mail account.',
  ],
  [/web ?login required|log ?in via your web browser/i, 'sign in to the mailbox once in a browser, then try again.'],
  [
    /basic auth|LOGIN (?:is )?disabled|authentication.*(?:disabled|blocked)/i,
    'this mailbox takes no password from other programs; connect it with its sign-in button instead.',
  ],
  [/IMAP.*(?:disabled|not enabled)|not enabled for IMAP/i, 'switch IMAP on in the settings of the mailbox.'],
  [/too many|rate|throttl|temporar|try again|unavailable/i, busy],
  [/invalid credentials|authentication ?failed|invalid login|incorrect|bad (?:user|password)|AUTHENTICATIONFAILED/i, alias],
];

/** Providers that refuse a right password, too, until the user has let mail programs in. */
const closedAtFirst: readonly (readonly [RegExp, string])[] = [
  [
    /(?:^|\.)(?:gmx\.[a-z]+|web\.de)$/i,
    'on the provider’s website, switch on POP3 and IMAP in the settings of the mailbox; it is off at first.',
  ],
  [/(?:^|\.)t-online\.de$/i, 'it has to be the password for mail programs, which is made in the settings of T-Online’s E-Mail Center.'],
];
export const howToLetIn = (host: string): string => closedAtFirst.find(([hosts]) => hosts.test(host.trim()))?.[1] ?? '';

export function _imapWhy(raw = '', host = ''): Refusal {
  const said = raw.replace(/[\r\n]+/g, ' ').trim();
  const known = IMAP_WHY.find(([words]) => words.test(said))?.[1] ?? '';
  const advice = (known === alias && howToLetIn(host)) || known;
  return { said, who: isHostOf('google', host) ? 'Gmail' : host.trim() || 'The mail server', advice, known: advice !== '' };
}

/** Whether the server turned the app away for the moment only. */
export const isPassing = (raw: string): boolean => _imapWhy(raw).advice === busy;

/** The sentence that the user sees. */
export function _imapFailMsg(raw?: string, host?: string): string {
  const { said, who, advice } = _imapWhy(raw, host);
  return `${who} refused the IMAP login${said && `: ${said}`}${advice && ` — ${advice}`}`;
}

const isSilent = /^(CONNECT|GREETING|UPGRADE)_TIMEOUT$/;

/** Why a command failed: in the server's words, where it has any. */
export function reasonOf(error: unknown): string {
  const { responseText, code = '' } = error as { responseText?: string; code?: string };
  return responseText || (isSilent.test(code) ? 'The mail server did not answer in time' : reasonInWords(error));
}
