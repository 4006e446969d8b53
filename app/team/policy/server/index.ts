import { z } from 'zod';
import { answer, provide, service, type Hook, type ServerFeature, type Service } from '#core/server/feature.ts';
import { write } from '#core/server/http/write.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { orgRules } from '#team/sync/server/door.ts';
import { exportsState, isExport, refusal } from '../shared/exports.ts';
import { applyManaged, managedStatus } from '../shared/managed.ts';
import { orgSecurityOf, policyStatus, setPolicy, type Gated } from '../shared/policy.ts';
import { orgSecurity, orgVault, policy } from './door.ts';
import { askAgain, leaving, offboardReasons } from './leaving/index.ts';
import { lostDevices } from './lost/index.ts';
import { makeManaged, type ManagedConfig } from './managed-config.ts';
import { makePolicy, type PolicyKeeper } from './policy.ts';
import { signInReasons, ssoRoutes } from './sso/answer-sso.ts';
import { provideSso, sso } from './sso/sso.ts';
import { _vault, vaultRoutes } from './vault/answer-vault.ts';
import { makeVault } from './vault/vault.ts';

const _policy: Service<PolicyKeeper> = service('the security policy’s keeper');
const _managed: Service<ManagedConfig> = service('the IT-managed configuration');

/** What only its own code may change: who could lift a rule by saving a setting would not be held to it. */
const own = new Set([
  'orgSec',
  'ssoSession',
  'policy',
  'managed',
  'managedApplied',
  'offboard',
  'wiped',
  'orgVault',
  'vaultKey',
  'vaultLast',
]);

const json = { 'content-type': 'application/json' };

/** Stands before every route. While the App Lock is engaged, that answers instead. */
const gate: Hook = {
  handle({ req, res, url }, app) {
    const refused = (shut: Gated | undefined): boolean => {
      if (shut) {
        void write(res, new Reply(423, json, JSON.stringify(shut)));
        return true;
      }
      // A route answers HEAD by the same work as GET, such as writing a file to drag out.
      if (!isExport(req.method === 'HEAD' ? 'GET' : (req.method ?? ''), url.pathname)) return false;
      const config = app.loadConfig();
      if (!orgSecurityOf(config).blockExports) return false;
      void write(res, new Reply(403, json, JSON.stringify(refusal(config.orgName))));
      return true;
    };
    const shut = app.use(_policy).gate(url.pathname);
    return shut instanceof Promise ? shut.then(refused) : refused(shut);
  },
};

const flag = z.boolean().optional();
const everyMs = 10 * 60_000;
/** A computer begins within ten minutes of reading the rules. */
const vaultEveryMs = 5 * 60_000;

export const securityPolicy: ServerFeature = {
  config: { fromPage: (sent) => Object.fromEntries(Object.entries(sent).filter(([key]) => !own.has(key))) },
  policyReasons: (app) => [...signInReasons(app), ...offboardReasons(app)],
  services: [
    provideSso,
    provide(orgRules, (app) => app.use(sso)),
    provide(_policy, makePolicy),
    provide(policy, (app) => app.use(_policy)),
    provide(_managed, makeManaged),
    provide(orgSecurity, (app) => () => orgSecurityOf(app.loadConfig())),
    provide(_vault, makeVault),
    provide(orgVault, (app) => app.use(_vault)),
    ...leaving.services,
    ...lostDevices.services,
  ],
  hooks: [...leaving.hooks, gate],
  tables: { unaudited: ['inherited'] },
  routes: [
    ...ssoRoutes,
    ...vaultRoutes,
    ...leaving.routes,
    ...lostDevices.routes,
    answer(policyStatus, { recheck: z.string().optional() }, async ({ recheck }, app) => {
      await askAgain(app);
      return app.use(_policy).status(Boolean(recheck));
    }),
    answer(setPolicy, { requireDiskEncryption: flag, requireAppLock: flag, strictDiskCheck: flag }, async (sent, app, { fromLan }) => {
      if (fromLan) return refuse(403, 'not found');
      const rules = app.use(_policy);
      if (rules.load().source === 'managed')
        return refuse(409, `This policy is managed by ${rules.managedPath()} and cannot be changed from the app.`);
      const { requireDiskEncryption, requireAppLock } = orgSecurityOf(app.loadConfig());
      // What the organization holds on is not this computer's choice, and ends with the organization's.
      const chosen = Object.entries(sent).filter(
        ([key, value]) =>
          value !== undefined &&
          !(key === 'requireDiskEncryption' && requireDiskEncryption) &&
          !(key === 'requireAppLock' && requireAppLock),
      );
      try {
        await app.saveConfig(({ policy: before }) => ({ policy: { ...before, ...Object.fromEntries(chosen) } }));
      } catch (error) {
        return refuse(500, reasonOf(error));
      }
      const asked = (isOn: boolean): string => (isOn ? 'required' : 'not required');
      const now = rules.load();
      app.log(`[policy] set from Settings: disk ${asked(now.requireDiskEncryption)} · App Lock ${asked(now.requireAppLock)}`);
      return rules.status();
    }),
    answer(exportsState, {}, (_, app) => {
      const config = app.loadConfig();
      return { ok: true, off: orgSecurityOf(config).blockExports ? refusal(config.orgName).error : '' };
    }),
    answer(managedStatus, {}, (_, app) => app.use(_managed).status()),
    answer(applyManaged, {}, async (_, app) => {
      await app.use(_managed).apply();
      return app.use(_managed).status();
    }),
  ],
  start(app) {
    app.after('the security policy', 1000, () => app.use(_policy).bootLine());
    const readRules = (): unknown => !app.config.isLocked() && app.use(sso).refresh();
    app.after('the rules of the organization', 15_000, readRules);
    app.every('the rules of the organization', everyMs, readRules);
    const apply = (): unknown => !app.config.isLocked() && app.use(_managed).apply();
    app.after('the configuration that IT left', 12_000, apply);
    app.every('the configuration that IT left', everyMs, apply);
    app.every('the backup to the organization’s storage', vaultEveryMs, () => app.use(_vault).tick());
    leaving.start(app);
    lostDevices.start(app);
  },
};
