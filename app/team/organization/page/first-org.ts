// The first question on a new install: whether the user's company sent them a code.
import { ask } from '#core/page/ask.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { address } from '#core/shared/addresses.ts';
import { button, field, openDialog } from '#core/page/kit.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { identity } from '#frame/settings/shared/identity.ts';
import { applyManaged } from '#team/policy/shared/managed.ts';
import '../shared/config.ts';
import * as routes from '../shared/routes.ts';

const dialogId = 'zvFirstOrg';
const isUp = (): boolean => Boolean(document.querySelector(`dialog#${dialogId}[open]`));

/** How the question is left: to the setup of the app, or to the rules for company computers. */
let next: 'setup' | 'policies' = 'setup';
let isAsking = false;

/** Whether the question takes the screen. It opens the setup by itself when it is done. */
export async function _zvFirstOrg(): Promise<boolean> {
  if (isUp()) return true;
  const config = (await ask(readConfig, {})) as Record<string, unknown>;
  const settled = ['firstOrgAsked', 'claimedOrgId', 'orgId', 'orgSyncOrgId', 'setupPackChosen', 'setupPackSkipped'];
  // Where no organization can be reached, a code would lead nowhere.
  if (config['ok'] === false || settled.some((key) => config[key]) || !address(config, 'organizationUrl')) return false;
  const byIt = await ask(applyManaged, {});
  if (byIt.ok && (byIt.state === 'joined' || byIt.state === 'waiting')) return false;
  [next, isAsking] = ['setup', false];
  const body = html`<div id="firstOrgBody" aria-live="polite"></div>`;
  const dialog = openDialog({ id: dialogId, title: 'Your company', width: 520, body, closed: () => void goOn() });
  dialog.querySelector('form')!.onsubmit = (submit) => {
    submit.preventDefault();
    if (document.getElementById('firstOrgCode')) void join();
    else if (document.getElementById('firstOrgByIt')) void joinByIt();
    else dialog.close();
  };
  if (byIt.ok && byIt.state === 'unverified') questionOfIt(byIt.orgName);
  else question(byIt.ok ? byIt.note : '', '');
  return true;
}

function question(said: string, code: string, isForOther = false): void {
  drawInto(
    'firstOrgBody',
    html`<h3>Did your company send you a code?</h3>
      ${field({ label: 'Code', value: code, more: { id: 'firstOrgCode', spellcheck: 'false' } })}
      <p class="says soon" role="status">${said}</p>
      <div class="acts">${button({ label: 'Join', kind: 'primary', more: { id: 'firstOrgJoin', type: 'submit' } })}
        ${isForOther && button({ label: 'Use another address', press: call('_zvFirstOrgAddress') })}
        ${button({ label: 'Go on without a code', press: call('_dialogClose', element) })}</div>`,
  );
  document.getElementById('firstOrgCode')?.focus();
}

/** The invite is on this computer already; what it lacks is its user's address. */
function questionOfIt(orgName: string): void {
  drawInto(
    'firstOrgBody',
    html`<h3>This computer was set up for ${orgName}.</h3>
      <p>Show that your work address is yours, and you’re in.</p>
      <div class="acts">${button({ label: 'Join', kind: 'primary', more: { id: 'firstOrgByIt', type: 'submit' } })}
        ${button({ label: 'Not now', press: call('_dialogClose', element) })}</div>`,
  );
  document.getElementById('firstOrgByIt')?.focus();
}

async function joinByIt(): Promise<void> {
  if (isAsking) return;
  isAsking = true;
  const answer = (await verify()) ? await ask(applyManaged, {}) : undefined;
  isAsking = false;
  if (!answer || !isUp()) return;
  if (answer.ok && answer.state === 'joined') await joined(answer.orgName);
  else question(answer.ok ? answer.note : answer.error, '');
}

/**
 * The code in what was pasted, which may be the whole mail. An invite keeps the case of what follows its prefix, but no break that a
 * mail put into it; a short code is written in capitals.
 */
export function normalCode(text: string): string {
  const [, prefix, rest = ''] = /(zvteam1:|zvorg1:)(.*)/is.exec(text) ?? [];
  if (!prefix) return (/\bZ[IV]\W?\w{4}\W?\w{4}\b/i.exec(text)?.[0] ?? text.trim()).toUpperCase();
  const joined = rest.replace(/\s+/g, '');
  // It ends with the key, whose length is known.
  const [whole = joined] = /^(?:[^:]+:){1,2}?[\w-]{43}/.exec(joined) ?? [];
  return prefix.toLowerCase() + whole;
}

async function isVerified(): Promise<boolean> {
  const who = await ask(identity, {});
  return 'verified' in who && who.verified;
}
/** An organization takes in whoever has shown that an address is theirs, which nobody has on a new install. */
async function verify(): Promise<boolean> {
  if (await isVerified()) return true;
  await askIdentity();
  return isVerified();
}
async function askIdentity(isKnown = false): Promise<void> {
  await on.openOnboarding(isKnown);
  const gate = document.getElementById('onboardingGate');
  await new Promise((closed) => gate?.addEventListener('close', closed, { once: true }));
}

/** An invite is made for one address, which may be another of the user's own than the one they showed. */
export async function _zvFirstOrgAddress(): Promise<void> {
  await askIdentity(true);
  await join();
}

async function join(): Promise<void> {
  if (isAsking) return;
  const code = normalCode(typed('firstOrgCode'));
  if (!code) return question('Enter the code from your invitation.', '');
  isAsking = true;
  drawInto('firstOrgJoin', html`Joining…`);
  document.getElementById('firstOrgJoin')?.setAttribute('disabled', '');
  try {
    if (!(await verify())) return question('Verify the address that you were invited at. Then press Join again.', code);
    const answer = code.startsWith('zv') ? await ask(routes.joinTeam, { invite: code }) : await ask(routes.claimCode, { code });
    if (!isUp()) return;
    if (!answer.ok) {
      const { isForOther } = answer as { isForOther?: boolean };
      return question(answer.error || 'That code did not work. Check it and try again.', code, isForOther);
    }
    if (answer.pending)
      return question(
        'Your administrator has to approve you first. You can carry on by yourself for now; zovira connects you once they do.',
        code,
      );
    await joined(answer.orgName);
  } catch {
    question('Could not reach zovira. Check your connection and try again.', code);
  } finally {
    isAsking = false;
  }
}

async function joined(orgName: string): Promise<void> {
  const view = await ask(routes.orgAdmin, {});
  const standing = view.ok ? view : undefined;
  await ask(writeConfig, { firstOrgAsked: true });
  const name = orgName || standing?.org?.name || 'your organization';
  const role = standing?.isIt ? 'an IT administrator' : standing?.isAdmin ? 'an administrator' : '';
  const way = role
    ? html`<p>You are ${role} for ${name}. Next, set up your IT policies (company sign-in, backups and the rules for company computers), then invite your team.</p>
        <div class="acts">${button({ label: 'Set up IT policies', kind: 'primary', press: call('_zvFirstOrgPolicies', element) })}
          ${button({ label: 'Not now', press: call('_dialogClose', element) })}</div>`
    : html`<p>Next, tell zovira what kind of work you do so it arrives set up for it.</p>
        <div class="acts">${button({ label: 'Continue', kind: 'primary', press: call('_dialogClose', element), more: { autofocus: true } })}</div>`;
  drawInto('firstOrgBody', html`<h3>You’re in ${name}.</h3>${way}`);
}

export function _zvFirstOrgPolicies(pressed: Element): void {
  next = 'policies';
  on._dialogClose(pressed);
}

async function goOn(): Promise<void> {
  if (next === 'policies') return on._zvItPolicies();
  await ask(writeConfig, { firstOrgAsked: true });
  void on._zvSetupOpen(false);
}
