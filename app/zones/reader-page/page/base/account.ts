// Accounts, for zones that require one: the little that the page needs of Firebase Authentication, which is loaded only there.

interface AccountUser {
  email: string | null;
  emailVerified: boolean;
  getIdToken(fresh?: boolean): Promise<string>;
  reload(): Promise<void>;
  sendEmailVerification(): Promise<void>;
}
export interface Accounts {
  onAuthStateChanged(listener: (user: AccountUser | null) => void): unknown;
  signInWithEmailAndPassword(email: string, password: string): Promise<{ user: AccountUser }>;
  createUserWithEmailAndPassword(email: string, password: string): Promise<{ user: AccountUser }>;
  sendPasswordResetEmail(email: string): Promise<void>;
  signOut(): Promise<void>;
}
declare const firebase: { apps: unknown[]; initializeApp(settings: object): unknown; auth(): Accounts };

export const AUTH: { user?: AccountUser; token: string; loading?: Promise<Accounts>; ready: boolean; need: boolean } = {
  token: '',
  ready: false,
  need: false,
};

const scripts = 'https://www.gstatic.com/firebasejs/10.14.1';
const pinned = new Map([
  [`${scripts}/firebase-app-compat.js`, 'sha384-ZaR6mWzmJtrRibZ1Vm7SoHFr8OXjyAuGAXalGDKqbxFT18oi/z+oZLIRFkpeNor1'],
  [`${scripts}/firebase-auth-compat.js`, 'sha384-I1LYojsZ5RM1cOda44Z2h42Qa6YfsQ1XkXxREnhp4ueYBR/4d1pG1K+NZM537Vsj'],
]);

export function _siLoadScript(src: string): Promise<unknown> {
  return new Promise((onload, fail) => {
    const integrity = pinned.get(src);
    if (!integrity) throw new Error(`not a pinned script: ${src}`);
    const onerror = (): void => fail(new Error(`could not load ${src}`));
    document.head.append(Object.assign(document.createElement('script'), { integrity, crossOrigin: 'anonymous', src, onload, onerror }));
  });
}

async function start(): Promise<Accounts> {
  const settings = (await fetch('/__/firebase/init.json')
    .then((answer) => answer.json())
    .catch(() => undefined)) as { apiKey?: string } | undefined;
  if (!settings?.apiKey) throw new Error('Sign-in is not set up on this copy of the page.');
  // A site that serves the page may have brought the library along.
  if (typeof firebase === 'undefined') for (const src of pinned.keys()) await _siLoadScript(src);
  if (!firebase.apps.length) firebase.initializeApp(settings);
  const accounts = firebase.auth();
  await new Promise<void>((reported) =>
    accounts.onAuthStateChanged((user) => {
      AUTH.user = user ?? undefined;
      if (!user) AUTH.token = '';
      reported();
    }),
  );
  AUTH.ready = true;
  return accounts;
}

export function authLoad(): Promise<Accounts> {
  return (AUTH.loading ??= start());
}

/** The account's ID token; the library renews one that is about to run out. */
export async function authToken(fresh: boolean = false): Promise<string> {
  AUTH.token = (await AUTH.user?.getIdToken(fresh).catch(() => AUTH.token)) ?? '';
  return AUTH.token;
}

const misfit = 'That address and password don’t fit together. If you are here for the first time, create an account.';
const refusals = new Map([
  ['auth/invalid-credential', misfit],
  ['auth/wrong-password', misfit],
  ['auth/user-not-found', misfit],
  ['auth/missing-password', 'Enter a password.'],
  ['auth/weak-password', 'Choose a password of at least six characters.'],
  ['auth/email-already-in-use', 'There is an account for this address already. Sign in, or reset its password.'],
  ['auth/invalid-email', 'That is no email address.'],
  ['auth/too-many-requests', 'That was too many tries. Wait a few minutes, or reset the password.'],
  ['auth/network-request-failed', 'No connection. Try again in a moment.'],
]);

/** Why signing in failed; the library's own words are for developers. */
export function refusalOf(failure: unknown): string {
  const { code = '', message = String(failure) } = failure as { code?: string; message?: string };
  return refusals.get(code) ?? message;
}
