interface Trouble {
  /** Of the error's code and the call that gave it. */
  codes: RegExp;
  reason: string;
  advice: string;
}

/** Of a database that another program made. */
export const foreignCode = 'SQLITE_FOREIGN';
const damage = /^(SQLITE_CORRUPT|SQLITE_NOTADB|SQLITE_FOREIGN)/;
/** Whether the database can't be read as one of the app's. */
export const isDamage = (error: unknown): boolean => damage.test(String(Object(error).code));

const troubles: Trouble[] = [
  { codes: /^(SQLITE_FULL|ENOSPC|EDQUOT)/, reason: 'the disk is full', advice: 'make some room on it' },
  { codes: /^(EMFILE|ENFILE)/, reason: 'too many files are open on this computer', advice: 'close some programs' },
  {
    codes: /^SQLITE_FOREIGN/,
    reason: 'the file that should hold your data is another program’s',
    advice: 'put your last backup in its place',
  },
  {
    codes: damage,
    reason: 'the file that holds your data is damaged',
    advice: 'put your last backup in its place',
  },
  { codes: /^(SQLITE_BUSY|SQLITE_LOCKED|EBUSY)/, reason: 'another program is using your data', advice: 'close it' },
  // Folders are made with those above them, so what is missing is the disk: one that was unplugged, or a drive of the cloud.
  { codes: /^ENOENT (mkdir|write)/, reason: 'the disk of its folder is not there', advice: 'connect it' },
  {
    codes: /^(SQLITE_(READONLY|IOERR|CANTOPEN|PERM)|EROFS|EACCES|EPERM|EIO)/,
    reason: 'the disk can’t be written to',
    advice: 'see that it is connected, has room and is not write-protected',
  },
];
/** The same codes also come from sockets and programs. */
const ofFiles = /^(open|write|mkdir|rename|unlink|rmdir|copyfile|chmod|fsync|ftruncate)/;

/** One sentence for a fault of the computer's and not of the app's; nothing for any other error. `what` says what came to nothing. */
export function troubleOf(error: unknown, what: string = 'This could not be saved'): string | undefined {
  const { code, syscall = '' } = Object(error) as NodeJS.ErrnoException;
  // Of a request that took too long, and of some libraries, the code is a number.
  if (typeof code !== 'string' || !(code.startsWith('SQLITE_') || ofFiles.test(syscall))) return undefined;
  const found = troubles.find(({ codes }) => codes.test(`${code} ${syscall}`));
  return found && `${what} because ${found.reason}: ${found.advice}, then try again.`;
}

const signInCode = 'ESIGNIN';
/** As `fetch` fails without a connection, for a network that lets nobody through before they have signed in on its page. */
export const behindSignIn = (): Error => new TypeError('fetch failed', { cause: { code: signInCode } });

const awayCode = 'EAWAY';
/** As `fetch` fails where nobody listens, for a service behind a web server that says so; it may be at work on what timed out there. */
export const awayBehindProxy = (status: number): Error =>
  new TypeError('fetch failed', { cause: { code: status === 504 ? 'ETIMEDOUT' : awayCode } });

/** Whether the web server of a service answered in its place: the way there is open. */
export const isAway = (error: unknown): boolean => (Object(Object(error).cause) as { code?: string }).code === awayCode;

/** `fetch` says only that it failed; whom it did not reach stands behind that. A mail server that has no address says `getaddrinfo`. */
function unreachedBy(error: unknown): string | undefined {
  const { message, cause, syscall, hostname } = Object(error) as Error & {
    cause?: { hostname?: string; code?: string };
    syscall?: string;
    hostname?: string;
  };
  if (syscall === 'getaddrinfo' && hostname) return `No connection to ${hostname}`;
  if (message === 'The operation was aborted due to timeout') return 'No answer in time';
  if (message === 'terminated' || message === 'aborted') return 'The connection broke off';
  // A page for people, as of a firewall, or nothing at all.
  if (error instanceof SyntaxError && message?.includes('JSON')) return 'The answer can’t be read. Try again later';
  if (message !== 'fetch failed') return undefined;
  if (cause?.hostname) return `No connection to ${cause.hostname}`;
  if (cause?.code === signInCode) return 'No connection: this network wants you to sign in first. Open any web page in your browser';
  if (cause?.code === awayCode) return 'It is away for a moment';
  return /^ENET(UNREACH|DOWN)$/.test(cause?.code ?? '') ? 'No connection to the network' : 'No connection';
}

/** Whether a request failed before there was a connection that it could trust, so that nobody heard of it. */
export function isUnreached(error: unknown): boolean {
  const { code = '' } = Object(Object(error).cause) as { code?: string };
  const unheard = /^(?:ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ENETUNREACH|ENETDOWN|EHOSTUNREACH|UND_ERR_CONNECT_TIMEOUT|ESIGNIN|EAWAY)$/;
  return unheard.test(code) || distrustOf(error) !== undefined;
}

const outOfDate = /CERT_(HAS_EXPIRED|NOT_YET_VALID)/;
/** The network of a hotel answers in the place of every server until one has signed in, with a certificate of its own. */
const distrusts: readonly (readonly [RegExp, string])[] = [
  [/ALTNAME_INVALID/, 'it was made for a server of another name. Check the name of the server in the settings.'],
  [outOfDate, 'it is not valid today. Check the date of this computer; if it is right, the server needs a new one.'],
  [
    /SELF_SIGNED|UNABLE_TO_(GET_ISSUER|VERIFY)|CERT_UNTRUSTED/,
    'nobody this app trusts vouches for it. Sign in to the network if it wants that, else ask who runs the server for one that is trusted everywhere.',
  ],
];

/** `fetch` keeps the code in its cause; nodemailer puts its own in the place of it. */
function certificateCode(error: unknown): string {
  const { code, originalCode, cause } = Object(error) as { code?: unknown; originalCode?: string; cause?: { code?: string } };
  return String(originalCode ?? cause?.code ?? code);
}

/** Whether a server showed a certificate that is not valid today: no other network and no other try helps. */
export const isOutOfDate = (error: unknown): boolean => outOfDate.test(certificateCode(error));

/** Why a server was not spoken to whose certificate proves nothing. */
function distrustOf(error: unknown): string | undefined {
  const found = distrusts.find(([codes]) => codes.test(certificateCode(error)));
  return found && `The certificate of the server can’t be relied on: ${found[1]}`;
}

/** What to tell a person of any error. */
export function reasonOf(error: unknown): string {
  return troubleOf(error) ?? distrustOf(error) ?? unreachedBy(error) ?? (error instanceof Error ? error.message : String(error));
}

/** The same as a whole sentence, where others may follow it. */
export const reasonSentence = (error: unknown): string => reasonOf(error).replace(/\.?$/, '.');

/** The error to pass on. Many callers show its message as it is, so it is a sentence where the computer is to blame. */
export function inWords(error: unknown): unknown {
  const sentence = troubleOf(error);
  return sentence ? new Error(sentence, { cause: error }) : error;
}

/** For logs: `fetch` hides the network's own reason behind "fetch failed". */
export function causeOf(error: unknown): string {
  const { message, cause } = Object(error) as { message?: string; cause?: NodeJS.ErrnoException };
  return cause?.message || cause?.code || message || String(error);
}
