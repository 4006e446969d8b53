import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field } from '#core/page/kit.ts';
import { holdsTyped } from '#core/page/leaving.ts';
import { setPassphrase } from '#frame/security/shared/lock.ts';
import { askedBy, type PolicyStatus, type Reason, unreadRules } from '../shared/policy.ts';
import { setSsoPolicy, ssoMembers, ssoPolicy } from '../shared/sso.ts';
import { metFlag, noticeId as id, setupId, tellMet } from './met.ts';
import './policy.css';

const everyMs = 30_000;
let timer: ReturnType<typeof setInterval> | undefined;

const isUp = (): boolean => document.getElementById(id) !== null;
addEventListener('focus', () => {
  // The user may just have turned on the encryption of the disk.
  if (isUp()) void on._zvPolicyCheck(true);
});

function reasonHtml({ code, text, how }: Reason, status: PolicyStatus): Html {
  const passphrase = html`<div class="policy-pass">
    ${field({ label: 'Passphrase', type: 'password', over: true, more: { name: 'passphrase', autocomplete: 'new-password', required: true } })}
    ${field({ label: 'Once more', type: 'password', over: true, more: { name: 'again', autocomplete: 'new-password', required: true } })}
    <div>${button({ label: 'Set the passphrase', kind: 'primary', more: { type: 'submit' } })}</div>
  </div>`;
  const signIn = html`<div>${button({ label: 'Sign in with your company', kind: 'primary', more: { 'data-sso': '' } })}</div>`;
  return html`<li><b>${text}</b><span class="muted">${how} ${askedBy(status, code)}</span>${code === 'applock' && passphrase}${code === 'sso' && signIn}</li>`;
}

async function keepPassphrase(sent: SubmitEvent): Promise<void> {
  sent.preventDefault();
  const given = new FormData(sent.target as HTMLFormElement);
  const says = document.querySelector(`#${id} .says`);
  const passphrase = String(given.get('passphrase') ?? '');
  const answer =
    passphrase === given.get('again')
      ? await ask(setPassphrase, { passphrase })
      : { ok: false as const, error: 'The two passphrases differ.' };
  if (answer.ok) await on._zvPolicyCheck(true);
  else if (says) says.textContent = answer.error;
}

/** Says how it went where the notice stays as it is. */
async function checkAgain(): Promise<void> {
  const tell = (words: string): void => {
    const says = document.querySelector(`#${id} .says`);
    if (says) says.textContent = words;
  };
  tell('Checking…');
  tell((await on._zvPolicyCheck(true)) ? 'Not met yet.' : 'zovira did not answer. Try again in a moment.');
}

/** A provider that turns everybody away, say by a mistyped client ID, must not keep a whole company from its data for good. */
async function offerWayOut(notice: HTMLElement): Promise<void> {
  const policy = await ask(ssoPolicy, {});
  if (!policy.ok || !policy.canEdit || !policy.sso) return;
  const { hasSecret: _, ...sso } = policy.sso;
  const seats = await ask(ssoMembers, {});
  if (!seats.ok || seats.members.some(({ current }) => current)) return;
  const words = 'Nobody is signed in with this provider. If it lets nobody in, stop asking for it and check its settings.';
  const content = html`<p class="hint">${words}</p>${button({ label: 'Stop asking everybody', kind: 'line', more: { 'data-sso-off': '' } })}`;
  notice.querySelector('[data-sso]')?.parentElement?.insertAdjacentHTML('beforeend', content.text);
  notice.querySelector('[data-sso-off]')?.addEventListener('click', async () => {
    const answer = await ask(setSsoPolicy, { sso: { ...sso, required: false } });
    const says = notice.querySelector('.says');
    if (answer.ok) await on._zvPolicyCheck(true);
    else if (says) says.textContent = answer.error;
  });
}

function lift(): void {
  clearInterval(timer);
  document.getElementById(id)?.remove();
}

/** Covers the app while the server serves no data. */
export function paintNotice(status: PolicyStatus, wasBlocked: boolean): void {
  const { blocked, reasons } = status;
  if (!blocked) {
    lift();
    if (!wasBlocked) return;
    sessionStorage.setItem(metFlag, '1');
    // A sign-in runs out in the middle of the day's work: what is typed behind the notice goes on where it stands, and so does
    // an administrator's own setup, which may have raised it.
    if (holdsTyped() || document.getElementById(setupId)) return tellMet();
    // Nothing behind the notice could be read, so all of it comes anew.
    return location.reload();
  }
  const hasLeft = reasons.some(({ code }) => code === 'offboard');
  const unread = unreadRules(status);
  const content = html`<div class="policy-card">
    <h1>${hasLeft ? 'zovira is locked' : 'Before zovira opens'}</h1>
    ${!hasLeft && html`<p>The rules for this computer are not met yet. Your data is safe and stays where it is.</p>`}
    <form><ul>${reasons.map((reason) => reasonHtml(reason, status))}</ul><p class="says late" role="alert"></p></form>
    ${unread && html`<p class="muted">${unread}</p>`}
    <div class="row">${button({ label: 'Check again', kind: 'line', more: { 'data-check': '' } })}</div>
  </div>`;
  const shown = document.getElementById(id);
  const signature = JSON.stringify(reasons);
  // What is being typed stays.
  if (shown?.dataset['reasons'] === signature) return;
  lift();
  const made = Object.assign(document.createElement('dialog'), {
    id,
    className: 'policy-gate',
    ariaLabel: 'Security policy',
    innerHTML: content.text,
  });
  made.dataset['reasons'] = signature;
  // A browser lets a page refuse the `cancel` event only once or twice, and the notice would not come back.
  made.setAttribute('closedby', 'none');
  made.querySelector('form')?.addEventListener('submit', (sent) => void keepPassphrase(sent));
  made.querySelector('[data-check]')?.addEventListener('click', () => void checkAgain());
  made.querySelector('[data-sso]')?.addEventListener('click', () => void on._zvSsoSignIn());
  document.body.append(made);
  made.showModal();
  if (reasons.some(({ code }) => code === 'sso')) void offerWayOut(made);
  timer = setInterval(() => void on._zvPolicyCheck(), everyMs);
}
