import type { Config } from '#core/shared/config.ts';
import type { SendChoice } from '../../shared/outgoing.ts';

/** The mailbox that a message leaves from, in lower case; empty when the settings name none. */
export function accountEmail(config: Config, method: SendChoice['method'], fromAccount = ''): string {
  const { gmailEmail, googleOAuth, outlookOAuth } = config;
  if (method === 'graph') return clean(outlookOAuth?.account);
  if (method === 'gmailapi') return clean(googleOAuth?.email || gmailEmail);
  const wanted = clean(fromAccount);
  const linked = config.extraInboxes?.some(({ email, appPassword }) => wanted && clean(email) === wanted && appPassword);
  return linked ? wanted : clean(gmailEmail);
}

function clean(address = ''): string {
  return address.trim().toLowerCase();
}
