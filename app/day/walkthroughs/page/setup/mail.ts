/** Connects the user's mailbox: it is tried before anything is saved, and a message to itself proves it in the end. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { credentialMask, type Config } from '#core/shared/config.ts';
import { searchAll } from '#book/search/shared/search-all.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { readMessage } from '#mail/inbox/shared/routes.ts';
import { plainPassword } from '#mail/mailbox/shared/providers.ts';
import { sendEmail, testLogin, type LoginToTest } from '#mail/mailbox/shared/sending.ts';
import { outlookStart, outlookStatus } from '#mail/mailbox/shared/sign-ins.ts';
import { syncRoute } from '#mail/mailbox/shared/sync.ts';
import { ssoStatus } from '#team/policy/shared/sso.ts';
import { _zvsWizFlow, type Walkthrough } from '../flow.ts';
import { setupChanged } from '../guide.ts';
import { _zvsWizKit as kit } from '../kit.ts';
import { checkStep, type Kind, mailboxStep, type MailState, outgoingStep, ownAddress, promises } from './mail-steps.ts';

type Options = MailState['o'];

const EMAIL_RE = /^[^@\s]+@[^@\s]+\.[a-z]{2,}$/i;
const noAddress = 'The address does not look like an email address.';

function mailboxTrouble({ o }: MailState): string | undefined {
  if (o.provider === 'outlook_oauth')
    return o.ms.connected ? undefined : 'Sign in with Microsoft first — the button above opens the sign-in.';
  if (!EMAIL_RE.test(o.email.trim())) return noAddress;
  if (!o.pw.trim() && !o.pwSaved)
    return o.provider === 'gmail' ? 'Paste the 16-character app password.' : 'Paste the app password for this mailbox.';
  if (o.provider === 'custom' && !(o.smtpHost.trim() && o.imapHost.trim())) return 'Fill in the SMTP and IMAP hosts.';
  return undefined;
}

/** Signing in with Microsoft is the proof; every other mailbox has to pass the check. */
function checkTrouble({ o }: MailState): string | undefined {
  if (o.provider === 'outlook_oauth' || (o.test?.smtpOk && o.test.imapOk)) return undefined;
  return o.test ? 'Fix what the server said first, or go back and pick another mailbox.' : 'Run the check first.';
}

/** Left empty, news go to the mailbox itself. An address that is known already is not changed here. */
function newsTrouble({ o: { knownAs, userEmail } }: MailState): string | undefined {
  return knownAs || !userEmail.trim() || EMAIL_RE.test(userEmail.trim()) ? undefined : noAddress;
}

function providerOf({ emailProvider = '' }: Config, isMicrosoft: boolean): Kind {
  if (isMicrosoft) return 'outlook_oauth';
  if (emailProvider === 'custom' || emailProvider === 'imap') return 'custom';
  return emailProvider === 'outlook' ? 'outlook' : 'gmail';
}

async function open(): Promise<{ o: Options } | { ok: false; error: string }> {
  const [config, microsoft, sso] = await Promise.all([ask(readConfig, {}), ask(outlookStatus, {}), ask(ssoStatus, {})]);
  if ('error' in config) return { ok: false, error: String(config.error) };
  const ms = 'connected' in microsoft ? microsoft : { connected: false, account: '', clientIdSet: true };
  const { mailOn = false, googleEmail, email } = sso.ok ? sso : {};
  return {
    o: {
      provider: providerOf(config, ms.connected),
      email: config.gmailEmail ?? '',
      pw: '',
      pwSaved: Boolean(config.gmailAppPassword),
      loginAs: config.gmailLoginAs ?? '',
      smtpHost: config.smtpHost ?? '',
      smtpPort: String(config.smtpPort ?? ''),
      imapHost: config.imapHost ?? '',
      imapPort: String(config.imapPort ?? ''),
      ms: { ...ms, polling: false },
      userEmail: config.userEmail ?? '',
      knownAs: config.userEmail ?? '',
      eventSendVia: config.eventSendVia === 'relay' ? 'relay' : 'own',
      bounceMail: !config.bounceMailOff,
      test: null,
      testBusy: false,
      sso: { mailOn, email: googleEmail || email || '' },
    },
  };
}

const flow = _zvsWizFlow<MailState>({
  key: 'connect_mail',
  said: 'connect my mail',
  title: 'Connect your mail',
  onStep: '_zvsMlStep',
  open,
  async again({ o }) {
    const status = await ask(outlookStatus, {});
    if ('connected' in status) Object.assign(o.ms, { trouble: '' }, status);
  },
  steps: [
    { label: 'Which mailbox', title: 'Which mailbox do you write from?', needs: mailboxTrouble, draw: mailboxStep },
    {
      label: 'Check it works',
      title: ({ o }) => (o.testBusy ? 'Signing in…' : 'Sending and receiving'),
      needs: checkTrouble,
      draw: checkStep,
      forward: (state) => (checkTrouble(state) ? null : { label: '', press: call('_zvsMlStep', 3) }),
    },
    { label: 'How mail goes out', needs: newsTrouble, draw: outgoingStep },
    { label: 'Here’s what happens', draw: promises, forward: () => ({ label: 'Connect it', press: call('_zvsMlGo') }) },
  ],
  done: {
    title: ({ parts = [] }) => (parts.some(({ ok }) => ok === false) ? 'Saved, but something is left to mend' : 'Your mail is connected'),
    buttons: () => [
      kit.btn(on._zvsWizCtx(), 'Open the inbox', call('goPanel', 'inbox'), true),
      kit.btn(on._zvsWizCtx(), 'Back to Start', call('_zvsHome')),
    ],
  },
});
export const connectMail: Walkthrough = flow.walkthrough;

export function _zvsMlStep(to: number): void {
  flow.step(to);
  const state = flow.mine();
  if (to === 2 && state?.step === 2 && state.o.provider !== 'outlook_oauth' && !state.o.test) void _zvsMlTest();
}

/** What a check is good for: with anything else, it has to be run again. */
const checkedFields: readonly string[] = ['provider', 'email', 'pw', 'loginAs', 'smtpHost', 'smtpPort', 'imapHost', 'imapPort'];

export function _zvsMl<Key extends keyof Options & string>(key: Key, given: Options[Key], redraw = true): void {
  flow.change(({ o }) => {
    o[key] = given;
    if (checkedFields.includes(key)) o.test = null;
  }, redraw);
}
export function _zvsMlProv(kind: Kind): void {
  _zvsMl('provider', kind);
}

function loginOf({ provider, email, pw, loginAs, ...o }: Options): LoginToTest {
  const { smtpHost, smtpPort, imapHost, imapPort } = o;
  const servers = provider === 'custom' && { smtpHost, smtpPort, imapHost, imapPort };
  return { provider, email: email.trim(), appPassword: plainPassword(pw) || credentialMask, loginAs: loginAs.trim(), ...servers };
}

export async function _zvsMlTest(): Promise<void> {
  const state = flow.mine();
  if (!state || state.busy || state.o.testBusy) return;
  const { o } = state;
  const login = loginOf(o);
  Object.assign(o, { test: null, testBusy: true });
  flow.update(state, { error: '' });
  const answer = await ask(testLogin, login);
  o.testBusy = false;
  // What was typed meanwhile has not been tried.
  const isStill = JSON.stringify(loginOf(o)) === JSON.stringify(login);
  if (isStill && 'smtpOk' in answer) {
    const { smtpOk, imapOk, smtp, imap, error } = answer;
    o.test = { smtpOk, imapOk, smtpMsg: smtp.error, imapMsg: imap.error, msg: error };
  } else if (isStill) o.test = { smtpOk: false, imapOk: false, smtpMsg: kit.err(answer, 'not accepted'), imapMsg: '', msg: '' };
  flow.update(state, {});
}

const signInLookMs = 3000;
const mostSignInLooks = 40;

/** Opens Microsoft's sign-in in a window of its own, and watches whether it leads to an account. */
export function _zvsMlMs(): void {
  const state = flow.mine();
  if (!state || state.busy) return;
  window.open(outlookStart.path, 'zvOutlookSignIn', 'width=520,height=680');
  const { ms } = state.o;
  if (ms.polling) return;
  ms.polling = true;
  // Who signs in once more is connected all the while.
  const { connectedAt } = ms;
  flow.update(state, {});
  let looks = 0;
  const watch = setInterval(async () => {
    looks += 1;
    const status = flow.mine() === state ? await ask(outlookStatus, {}) : undefined;
    if (!ms.polling) return;
    const isConnected = status !== undefined && 'connected' in status && status.connected && status.connectedAt !== connectedAt;
    if (isConnected) Object.assign(ms, status, { trouble: '' });
    if (status && !isConnected && looks < mostSignInLooks) return;
    clearInterval(watch);
    ms.polling = false;
    flow.update(state, isConnected ? { error: '' } : {});
  }, signInLookMs);
}

function settingsOf(o: Options): Parameters<typeof ask<(typeof writeConfig)['sent'], unknown>>[1] {
  const { provider, userEmail, knownAs, eventSendVia, bounceMail } = o;
  const { email, appPassword, loginAs, ...servers } = loginOf(o);
  const ways = { eventSendVia, bounceMailOff: !bounceMail, ...(!knownAs && { userEmail: userEmail.trim() || ownAddress(o) }) };
  // Where it is the only mailbox, one that is added later answers its own mail.
  if (provider === 'outlook_oauth') return { ...ways, sendMethod: o.pwSaved || o.sso.mailOn ? 'outlook' : 'auto' };
  return {
    ...ways,
    ...servers,
    emailProvider: provider,
    sendMethod: 'auto',
    gmailEmail: email!,
    gmailLoginAs: loginAs!,
    gmailAppPassword: appPassword!,
  };
}

export async function _zvsMlGo(): Promise<void> {
  // Found by the search word for word, and by nothing else.
  const subject = `zovira test ${crypto.randomUUID().replaceAll('-', '').slice(0, 10)}`;
  const state = flow.mine();
  await flow.press('Saving…', async ({ o }, say) => {
    const saved = await ask(writeConfig, settingsOf(o));
    if (!saved.ok) return kit.err(saved, 'The mailbox could not be saved.');
    void setupChanged();
    const to = ownAddress(o);
    const parts: Part[] = [{ ok: true, text: `${to} is connected: its mail is read, and yours goes out from it.` }];
    say('Sending a test message…');
    const text = 'This is the test message that you sent from zovira. It arrived, so your mailbox is connected.';
    const method = o.provider === 'outlook_oauth' ? 'outlook' : 'smtp';
    const sent = await ask(sendEmail, { purpose: 'personal', to, subject, html: `<p>${text}</p>`, method, test: true, track: false });
    if (!sent.ok) return [...parts, { ok: false, text: `The test message did not go out: ${kit.err(sent)}` }];
    return [...parts, { ok: true, text: `A test message went out to ${to}.` }, { ok: null, text: 'Waiting for it to arrive…' }];
  });
  const arrivedIx = state?.parts?.findIndex(({ ok }) => ok === null) ?? -1;
  if (state && arrivedIx >= 0) watchArrival(state, arrivedIx, subject);
}

const firstLookMs = 8000;
const nextLookMs = 15_000;
const mostLooks = 8;

/** The copy in the Sent folder bears the same subject, and proves nothing. */
async function hasArrived(subject: string): Promise<boolean> {
  const found = await ask(searchAll, { q: subject });
  const hits = 'results' in found ? found.results.filter(({ type, title }) => type === 'email' && title.includes(subject)) : [];
  const mails = await Promise.all(hits.map(({ id }) => ask(readMessage, { id })));
  return mails.some((mail) => mail.ok && mail.message.dir === 'in');
}

/** Looks for the test message for two minutes, also for a user who went elsewhere and comes back. */
function watchArrival(state: MailState, arrivedIx: number, subject: string, look = 1): void {
  const tell = (part: Part): void => flow.update(state, { parts: state.parts?.with(arrivedIx, part) });
  setTimeout(
    async () => {
      await ask(syncRoute, {});
      const isThere = await hasArrived(subject);
      if (isThere) return tell({ ok: true, text: 'It arrived — the inbox reads this mailbox.' });
      if (look < mostLooks) return watchArrival(state, arrivedIx, subject, look + 1);
      const notSeen =
        'Not seen in the inbox yet after 2 minutes. Mail can take a moment; the Inbox will show it on the next sync. If it never shows, the receiving (IMAP) side is the place to look.';
      return tell({ ok: null, text: notSeen });
    },
    look === 1 ? firstLookMs : nextLookMs,
  );
}

export function _zvsMlVia(way: Options['eventSendVia']): void {
  _zvsMl('eventSendVia', way);
}

export async function _zvsMlSettings(): Promise<void> {
  await on.goPanel('config');
  await on._cfgSub('integrations', 'email');
}
