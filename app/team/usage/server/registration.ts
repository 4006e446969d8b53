import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { appVersion } from '#core/server/version.ts';
import type { Config } from '#core/shared/config.ts';
import { ownName } from '#core/shared/self.ts';
import { _deriveOrg } from '#mail/mailbox/shared/own-mail.ts';
import { transport } from '#team/sharing/server/door.ts';
import { _transportActive, _transportProxyUrl } from '#team/sharing/shared/transport-settings.ts';
import { profileOf } from '../shared/signup.ts';
import { isReportTarget, reportTarget } from './reports.ts';

/** Tells the maker who uses this install. It goes out whatever the switch of the usage reports says. */
export interface Registration {
  pushRegistration(config: Config): Promise<boolean>;
  /** Puts the user's name and company beside their address at the sharing service, which greets them by it. */
  _signupProfilePush(config: Config): Promise<boolean>;
  /** Does both after each start, and again when any of it has changed. */
  tell(config: Config): Promise<void>;
}
export const registration: Service<Registration> = service('registration');

export function makeRegistration(app: App): Registration {
  const told = new Map<string, string>();

  async function pushRegistration(config: Config): Promise<boolean> {
    const [toEmail, { installId = '' }] = [reportTarget(config), config];
    if (!_transportActive(config) || !toEmail || isReportTarget(config)) return false;
    const payload = {
      installId,
      email: config.userEmail ?? '',
      name: ownName(config),
      company: config.companyName ?? '',
      phone: config.userPhone ?? '',
      ..._deriveOrg(config),
      appVersion,
      registeredAt: config.registeredAt || new Date(app.now()).toISOString(),
    };
    try {
      await app.use(transport).shareHubPush({ kind: 'registration', id: `reg_${installId}`, toEmail, installId, payload });
      return true;
    } catch (error) {
      app.log(`[register] push FAILED: ${reasonOf(error)}`);
      return false;
    }
  }

  async function _signupProfilePush(config: Config): Promise<boolean> {
    const { userEmail, appToken } = config;
    if (!_transportProxyUrl(config) || !userEmail || !appToken) return false;
    try {
      const purpose = 'Tell the sharing service your name and company';
      const answer = await app.use(transport).ask<{ ok?: boolean }>(purpose, 'signupProfile', { profile: profileOf(config) });
      return answer.ok === true;
    } catch (error) {
      app.log(`[register] profile push FAILED: ${reasonOf(error)}`);
      return false;
    }
  }

  async function once(what: string, config: Config, send: (config: Config) => Promise<boolean>): Promise<void> {
    const { installId, userEmail, companyName, userPhone, orgName, orgDomain, ownerReportId } = config;
    const now = JSON.stringify([installId, userEmail, ownName(config), companyName, userPhone, orgName, orgDomain, ownerReportId]);
    if (told.get(what) !== now && (await send(config))) told.set(what, now);
  }

  return {
    pushRegistration,
    _signupProfilePush,
    async tell(config) {
      await once('registration', config, pushRegistration);
      await once('profile', config, _signupProfilePush);
    },
  };
}
