import type { Config } from '#core/shared/config.ts';
import { hasMovedToMicrosoft, plainAddress } from '../../shared/account-query.ts';
import type { SendChoice, SendMethod } from '../../shared/outgoing.ts';
import { mailServer, type MailServer } from '../../shared/providers.ts';
import { mailAccounts } from '../accounts.ts';
import { _gmApiMailReady } from '../oauth/google-token.ts';

export function _smtpProvider(config: Config): MailServer | null {
  return mailServer(config, 'smtp');
}

/** How a message leaves: as it was asked for, else as the settings prefer, else by the first way that is set up. */
export function _resolveSendMethod(config: Config, requested?: string): SendChoice {
  const provider = _smtpProvider(config);
  const ready = {
    smtp: Boolean(provider && config.gmailEmail?.trim() && config.gmailAppPassword?.trim()),
    gmailapi: _gmApiMailReady(config),
    graph: Boolean(config.outlookOAuth?.refreshToken),
  };
  const preferred = config.sendMethod?.trim().toLowerCase() || 'auto';
  const method = chosen(
    requested?.trim().toLowerCase() || 'auto',
    preferred === 'auto' && ready.graph && hasMovedToMicrosoft(config) ? 'graph' : preferred,
    ready,
  );
  return { method, provider, smtpReady: ready.smtp, gmailApiReady: ready.gmailapi, graphReady: ready.graph };
}

/** The way of the mailbox that a message is to leave from, where that is not the primary one and the user prefers no way. */
export function wayOfMailbox(config: Config, fromAccount: string = ''): SendMethod | '' {
  const { sendMethod = '', outlookOAuth, googleOAuth } = config;
  const wanted = fromAccount.trim().toLowerCase();
  const isChosen = sendMethod.trim() !== '' && sendMethod.trim().toLowerCase() !== 'auto';
  if (!wanted || isChosen) return '';
  if (outlookOAuth?.refreshToken && plainAddress(outlookOAuth.account) === wanted) return 'graph';
  const byPassword = mailAccounts(config, 'smtp').find(({ email }) => email === wanted);
  if (byPassword) return byPassword.isPrimary ? '' : 'smtp';
  return _gmApiMailReady(config) && googleOAuth?.email?.trim().toLowerCase() === wanted ? 'gmailapi' : '';
}

function chosen(wanted: string, preferred: string, ready: Record<SendMethod, boolean>): SendChoice['method'] {
  const firstReady = (...methods: SendMethod[]): SendMethod | '' => methods.find((method) => ready[method]) ?? '';
  if (wanted === 'gmail') return ready.smtp || !ready.gmailapi ? 'smtp' : 'gmailapi';
  if (wanted === 'outlook') return 'graph';
  if (wanted !== 'auto') return wanted;
  if (preferred === 'gmail' || preferred === 'smtp') return firstReady('smtp', 'gmailapi');
  if (preferred === 'outlook' || preferred === 'graph') return firstReady('graph');
  return firstReady('smtp', 'gmailapi', 'graph');
}
