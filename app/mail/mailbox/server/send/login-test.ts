import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { reasonOf as whyNoImap } from '../imap/refusal.ts';
import { credentialMask, type Config } from '#core/shared/config.ts';
import { onlyGiven } from '#core/shared/only-filled.ts';
import { knownServer } from '../../shared/providers.ts';
import { testLogin, type LoginTest, type LoginTests, type LoginToTest } from '../../shared/sending.ts';
import { primaryLogin, type MailLogin, type Protocol } from '../accounts.ts';
import { tokens } from '../door.ts';
import { connect } from '../imap/connection.ts';
import { trySignIn, whyNot, type SmtpError } from './smtp.ts';

const worked: LoginTest = { ok: true, error: '' };
const failed = (error: string): LoginTest => ({ ok: false, error });

const text = z.string().optional();
const port = z.union([z.string(), z.number()]).optional();
const login = {
  provider: text,
  email: text,
  appPassword: text,
  loginAs: text,
  smtpHost: text,
  smtpPort: port,
  imapHost: text,
  imapPort: port,
};

export const loginTestRoute: Answered = answer(testLogin, login, async (typed, app) => {
  if (typed.provider === 'outlook_oauth') return both(await testMicrosoft(app));
  const saved = app.loadConfig();
  const config = configWith(saved, typed);
  const tryOn = (protocol: Protocol, test: (login: MailLogin) => Promise<LoginTest>): LoginTest | Promise<LoginTest> => {
    const login = primaryLogin(config, protocol);
    if (!login) return failed(incomplete);
    return typed.appPassword !== credentialMask || isSameLogin(login, primaryLogin(saved, protocol)) ? test(login) : failed(typeAgain);
  };
  const [smtp, imap] = await Promise.all([tryOn('smtp', testSmtp), tryOn('imap', testImap)]);
  return both(smtp, imap);
});

/** A saved password goes only to the account and the server that it was saved for. */
function isSameLogin(typed: MailLogin, saved: MailLogin | null): boolean {
  const where = ({ user, host, port }: MailLogin): string => `${user} ${host} ${port}`.toLowerCase();
  return saved !== null && where(typed) === where(saved);
}

function both(smtp: LoginTest, imap: LoginTest = smtp): LoginTests {
  const error = [...new Set([smtp.error, imap.error])].filter(Boolean).join(' ');
  return { ok: smtp.ok && imap.ok, smtpOk: smtp.ok, imapOk: imap.ok, smtp, imap, error };
}

function testMicrosoft({ use }: App): Promise<LoginTest> {
  return use(tokens)
    ._graphToken()
    .then(
      () => worked,
      (error: Error) => failed(error.message),
    );
}

/** The settings as they would be with what was typed. */
function configWith(config: Config, { provider, email = '', appPassword, loginAs = '', ...servers }: LoginToTest): Config {
  const password = appPassword === credentialMask ? config.gmailAppPassword : appPassword;
  const typed = onlyGiven(servers);
  return {
    ...config,
    ...typed,
    emailProvider: provider || config.emailProvider || '',
    gmailEmail: email,
    gmailLoginAs: loginAs,
    gmailAppPassword: password ?? '',
  };
}

const incomplete = 'The address, the password or the name of the server is missing.';
const typeAgain = 'The saved password belongs to another address or server. Type the password again to test these.';

async function testSmtp(login: MailLogin): Promise<LoginTest> {
  const error = await trySignIn(login);
  return error ? failed(whyNot(error, login.host)) : worked;
}

async function testImap(login: MailLogin): Promise<LoginTest> {
  try {
    const client = await connect(login);
    await client.logout().catch(() => {});
    return worked;
  } catch (error) {
    return failed(whyNoImap(error));
  }
}

/** Proves a Gmail address and its app password before they are kept. Never fails. */
export async function _smtpTestGmail(app: App, email: string, appPassword: string): Promise<LoginTest> {
  const server = knownServer(app.loadConfig(), 'gmail', 'smtp');
  if (!server) return failed('Gmail has no address in the settings.');
  const error = await trySignIn({ ...server, user: email, pass: appPassword }, 'LOGIN');
  return error ? failed(gmailWhy(error)) : worked;
}

/** What the server should have asked for, in base64: "Username:" and "Password:". */
const askedFor = { user: 'VXNlcm5hbWU6', password: 'UGFzc3dvcmQ6' };

function gmailWhy(error: SmtpError): string {
  const { code, command = '', responseCode, message } = error;
  if (code === 'ETIMEDOUT') return 'Connection timed out';
  if (!responseCode) return reasonOf(error);
  if (command === 'CONN') return 'Unexpected greeting';
  if (/^(?:EHLO|HELO)$/.test(command)) return 'EHLO failed';
  if (message.includes(askedFor.user)) return 'AUTH LOGIN refused';
  if (message.includes(askedFor.password)) return 'Username stage failed';
  return responseCode === 535 ? 'Authentication failed - check the email and app password' : `Auth failed (${responseCode})`;
}
