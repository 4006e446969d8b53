// Firebase Authentication, as far as a zone needs it: the look-up of an ID token, and the client in the reader's browser.
import { startStandIn, type StandIn } from './stand-in.ts';

/** The token `token of ADDRESS` is good; an address that begins with `new` has not been verified. */
export function startAccounts(): Promise<StandIn> {
  return startStandIn([
    [
      /^POST \/v1\/accounts:lookup$/,
      ({ body }) => {
        const email = /^token of (.+)/.exec((JSON.parse(body) as { idToken: string }).idToken)?.[1];
        if (!email) return { status: 400, json: { error: { message: 'INVALID_ID_TOKEN' } } };
        return { json: { users: [{ email, emailVerified: !email.startsWith('new') }] } };
      },
    ],
  ]);
}

/** To be run before the page's own script. Every account has the password `right`. */
export const accountsClient = `{
  const userOf = (email) => email && { email, emailVerified: true, getIdToken: async () => 'token of ' + email };
  const accounts = {
    onAuthStateChanged: (listener) => listener(userOf(sessionStorage.account) ?? null),
    signOut: async () => sessionStorage.removeItem('account'),
    async signInWithEmailAndPassword(email, password) {
      if (password !== 'right') throw Object.assign(new Error('Firebase: Error (auth/invalid-credential).'), { code: 'auth/invalid-credential' });
      return { user: userOf((sessionStorage.account = email)) };
    },
  };
  window.firebase = { apps: [], initializeApp() {}, auth: () => accounts };
}`;
