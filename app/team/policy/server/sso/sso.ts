// The rules that an organization has for its members' computers, its sign-in among them.
import type { App } from '#core/server/app.ts';
import { provide, service, type Provided, type Service } from '#core/server/feature.ts';
import { within } from '#core/server/jobs.ts';
import type { Config } from '#core/shared/config.ts';
import { _orgFnCall } from '#team/sync/server/door.ts';
import { ownOrganization } from '#team/sync/shared/config.ts';
import { orgVault, policy } from '../door.ts';
import { ssoOf, standing, type OrgSec, type SsoStatus } from '../../shared/sso.ts';
import { dropGoogle, wantedOf } from './google.ts';
import { makeSignIn, redirectUri, type SignIn } from './sign-in.ts';

/** So long the rules count as just read, and so long a look at them waits for the service. */
const [freshMs, patienceMs] = [1000, 4000];

export interface Sso extends SignIn {
  status(): SsoStatus;
  /** Reads the organization's policy again. */
  refresh(): Promise<void>;
  /** The same for somebody who looks at it, where it wasn't read just now. What can't be reached in time is left out. */
  refreshSoon(): Promise<void>;
  keep(policy: OrgSec): Promise<void>;
}
export const sso: Service<Sso> = service('company sign-in');

/** What came from Google by the company's sign-in holds only as long as the organization connects it by that. */
async function followGoogle(app: App): Promise<void> {
  const config = app.loadConfig();
  const { googleOAuth } = config;
  if (googleOAuth?.via !== 'sso') return;
  const { calendar, mail, directory } = wantedOf(config);
  const { clientId, clientSecret = '' } = ssoOf(config) ?? {};
  if (googleOAuth.clientId !== clientId) await dropGoogle(app, 'your organization changed its sign-in');
  else if (!calendar && !mail && !directory) await dropGoogle(app, 'your organization no longer connects it');
  else if (googleOAuth.clientSecret !== clientSecret)
    // Without the new one, Google renews nothing.
    await app.saveConfig((now) => (now.googleOAuth?.clientId === clientId ? { googleOAuth: { ...now.googleOAuth, clientSecret } } : {}));
}

async function keep(app: App, { security, sso: settings, canEdit, hub, at }: OrgSec): Promise<void> {
  const next: OrgSec = {
    security: security ?? {},
    ...(settings && { sso: settings }),
    canEdit: canEdit === true,
    hub: hub === true,
    at: at ?? '',
  };
  if (JSON.stringify(app.loadConfig().orgSec) !== JSON.stringify(next))
    await app.saveConfig({ orgSec: next as NonNullable<Config['orgSec']> });
  await followGoogle(app);
}

async function keepAll(app: App, rules: OrgSec): Promise<void> {
  await keep(app, rules);
  await app.use(orgVault).keep(rules);
}

export function makeSso(app: App): Sso {
  let readAt = -Infinity;

  async function refresh(): Promise<void> {
    const { orgSec } = app.loadConfig();
    const orgId = ownOrganization(app.loadConfig());
    // Rules end with the membership. Nobody could lift them afterwards.
    if (!orgId) return orgSec && keepAll(app, {});
    readAt = app.now();
    const { disk, appLock } = await app.use(policy).status();
    const device = { disk: disk.state, appLock: appLock.set };
    const answer = await _orgFnCall<OrgSec>(app, 'Read the rules of your organization', 'orgSecGet', { orgId, device });
    if (ownOrganization(app.loadConfig()) !== orgId) return;
    if (answer.ok) await keepAll(app, answer);
    // With the organization's key, what is shared goes first, and may be held.
    else if (answer.notMember && !app.loadConfig().orgSyncOrgId) await keepAll(app, {});
  }

  return {
    ...makeSignIn(app),
    keep: (rules) => keep(app, rules),
    refresh,
    async refreshSoon() {
      if (app.now() - readAt > freshMs)
        await within(
          patienceMs,
          refresh().catch(() => {}),
        );
    },
    status() {
      const config = app.loadConfig();
      const inOrg = Boolean(config.orgSyncOrgId && config.orgSyncKey);
      return { ok: true, redirectUri: redirectUri(app), inOrg, ...standing(config, app.now()) };
    },
  };
}
export const provideSso: Provided = provide(sso, makeSso);
