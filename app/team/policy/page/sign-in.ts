/** The one way in which a window signs in with the company's account. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { ssoStart, ssoStatus, type SsoStatus } from '../shared/sso.ts';
import { noticeId, signedInKey } from './met.ts';

const everyMs = 2000;
const mostLooks = 150;
let isStarting = false;
let timer: ReturnType<typeof setInterval> | undefined;
const followers = new Set<(status: SsoStatus) => unknown>();

/** Calls `work` once a sign-in that was begun in this window is complete. */
export function whenSignedIn(work: (status: SsoStatus) => unknown): void {
  followers.add(work);
}

export const dateOf = (time: number): string => new Date(time).toLocaleDateString([], { dateStyle: 'medium' });

function tell({ email, validUntil, mail, mailOn, ownGoogle }: SsoStatus): void {
  const why = ownGoogle ? 'this computer has a Google connection of your own' : 'Google did not allow mail';
  const gmail = mail ? (mailOn ? ' Gmail is connected.' : ` Gmail was not connected: ${why}.`) : '';
  const msg = `As ${email}, until ${dateOf(validUntil)}.${gmail}`;
  if (document.getElementById(noticeId)) sessionStorage.setItem(signedInKey, msg);
  else showToast({ kind: 'success', title: 'Signed in', msg });
}

export async function _zvSsoSignIn(): Promise<void> {
  if (isStarting) return;
  isStarting = true;
  const before = await ask(ssoStatus, {});
  const started = await ask(ssoStart, {});
  isStarting = false;
  if (!started.ok || !started.url) {
    showToast({ kind: 'error', title: 'Sign-in could not start', msg: started.ok ? '' : started.error });
    return;
  }
  window.open(started.url, 'zvSso', 'width=520,height=720');
  clearInterval(timer);
  // Whoever is signed in already is followed to the end of the new sign-in.
  const last = before.ok ? before.at : 0;
  let looks = 0;
  timer = setInterval(async () => {
    if ((looks += 1) > mostLooks) return clearInterval(timer);
    const status = await ask(ssoStatus, {});
    if (!status.ok || !status.signedIn || status.at === last) return;
    clearInterval(timer);
    tell(status);
    for (const follow of followers) await follow(status);
    await on._zvPolicyCheck(true);
  }, everyMs);
}
