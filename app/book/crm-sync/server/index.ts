import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { followSetting } from '#core/server/config/follow-setting.ts';
import { answer, provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import type { Refused } from '#core/shared/route.ts';
import { hubspotClient } from '#book/imports/server/door.ts';
import { crmSignIns } from '#mail/mailbox/server/door.ts';
import { leftOrganization } from '#team/sync/shared/record-sync.ts';
import {
  dynamicsEnvironment,
  dynamicsEnvironments,
  dynamicsSignOut,
  dynamicsStatus,
  syncApply,
  syncPlan,
  syncPrefs,
  syncStatus,
  type Environment,
  type KnownSystem,
} from '../shared/sync.ts';
import { answerOf, requestOf } from './adapters/adapter.ts';
import { makeDynamicsAdapter } from './adapters/dynamics.ts';
import { makeHubspotAdapter } from './adapters/hubspot.ts';
import { makeSalesforceAdapter } from './adapters/salesforce.ts';
import { sampleAdapter } from './adapters/sample.ts';
import { linksOf } from './outbox.ts';
import { followMergeHere } from './pass.ts';
import { makeSync, type Sync } from './sync.ts';

export const _syncCore: Service<Sync> = service('the sync with other CRMs');

function withAdapters(app: App): Sync {
  const sync = makeSync(app);
  const fetch: App['fetch'] = (...given) => app.fetch(...given);
  sync.register(makeDynamicsAdapter({ fetch, token: (...given) => app.use(crmSignIns)._dynToken(...given) }));
  sync.register(makeHubspotAdapter({ send: (...given) => app.use(hubspotClient).send(...given) }));
  sync.register(makeSalesforceAdapter({ fetch, token: (force) => app.use(crmSignIns)._sfToken(force) }));
  return sync;
}

/** The sync, with the sample system for as long as the settings ask for it. */
function _syncReady(app: App): Sync {
  const sync = app.use(_syncCore);
  if (app.loadConfig().syncSample) sync.register(sampleAdapter);
  else sync.adapters.delete(sampleAdapter.id);
  return sync;
}

function knownSystems({ adapters, prefsOf }: Sync, config: Config): KnownSystem[] {
  const { dynOAuth, dynOrgUrl: orgUrl = '', dynOrgName: orgName = '' } = config;
  const dynamics = {
    connect: 'dynamics',
    signedIn: Boolean(dynOAuth?.refreshToken),
    account: dynOAuth?.account ?? '',
    orgUrl,
    orgName,
  } as const;
  return [...adapters.values()].map(({ id, label, hint, connected }) => ({
    id,
    label,
    hint,
    connected: connected(config),
    ready: true,
    prefs: prefsOf(id),
    ...(id === 'dynamics' && dynamics),
  }));
}

async function environmentsOf(app: App): Promise<Environment[]> {
  const discovery = address(app.loadConfig(), 'dynamicsDiscoveryUrl');
  const token = await app.use(crmSignIns)._dynToken(undefined, new URL(discovery).origin);
  const asked = app.fetch('Finding your Dynamics environments', `${discovery}/Instances`, requestOf(token, 'GET'));
  const { value = [] } = await answerOf<{ value?: { FriendlyName?: string; Url: string }[] }>('Dynamics', asked);
  return value.map(({ FriendlyName, Url }) => ({ name: FriendlyName || Url, url: Url.replace(/\/+$/, '') }));
}

/** The sign-in's token goes to the address that is saved here, so it must be one of the account's own. */
async function pickEnvironment(app: App, { url, name }: Environment): Promise<object> {
  if (url && !(await environmentsOf(app)).some((one) => one.url === url)) throw new Error('This account has no such environment.');
  await app.saveConfig({ dynOrgUrl: url, dynOrgName: name });
  return {};
}

/** What fails in another system is an answer, in that system's words. */
function told<Answer extends object>(work: Promise<Answer>): Promise<(Answer & { ok: true }) | Refused> {
  return work.then(
    (said) => ({ ...said, ok: true }),
    (error: unknown) => ({ ok: false, error: reasonOf(error) }),
  );
}

const text = z.string().optional();
const edits = z.record(z.string(), z.object({ action: text, target: text, label: text })).optional();

export const crmSync: ServerFeature = {
  services: [provide(_syncCore, withAdapters)],
  routes: [
    answer(syncStatus, {}, (_, app) => {
      const sync = _syncReady(app);
      return { ok: true, ...sync.status(), known: knownSystems(sync, app.loadConfig()) };
    }),
    answer(syncPlan, { system: z.string() }, ({ system }, app) =>
      told(
        _syncReady(app)
          .plan(system)
          .then((plan) => ({ plan })),
      ),
    ),
    answer(syncApply, { planId: z.string(), edits }, ({ planId, edits = {} }, app) =>
      told(
        _syncReady(app)
          .apply(planId, edits)
          .then((run) => ({ run })),
      ),
    ),
    answer(
      syncPrefs,
      { system: z.string(), push: z.boolean(), pull: z.enum(['manual', '15m', 'hourly', 'daily']).default('manual') },
      ({ system, push, pull }, app) =>
        told(
          _syncReady(app)
            .savePrefs(system, push, pull)
            .then(() => ({})),
        ),
    ),
    answer(dynamicsStatus, {}, (_, app) => ({ signedIn: Boolean(app.loadConfig().dynOAuth?.refreshToken) })),
    answer(dynamicsEnvironments, {}, (_, app) => told(environmentsOf(app).then((environments) => ({ environments })))),
    answer(dynamicsEnvironment, { url: z.string(), name: z.string() }, (picked, app) => told(pickEnvironment(app, picked))),
    answer(dynamicsSignOut, {}, (_, app) =>
      told(app.saveConfig({ dynOAuth: undefined, dynOrgUrl: undefined, dynOrgName: undefined }).then(() => ({}))),
    ),
  ],
  tables: {
    unaudited: ['sync_plan', 'sync_link', 'sync_partner', 'sync_outbox', 'sync_conflict', 'sync_run', 'sync_map'],
    indexed: { sync_link: ['zid', 'system'], sync_outbox: ['status', 'unsentAt'] },
  },
  config: { fromPage: (sent) => Object.fromEntries(Object.entries(sent).filter(([key]) => key !== 'dynOrgUrl')) },
  wiping: {
    after({ store }, tables) {
      if (!tables.includes('company')) return;
      // Records that stay, such as those of the user's own types, keep their link: the next import would double them.
      for (const table of ['sync_link', 'sync_outbox', 'sync_conflict'] as const) {
        store.ensureTable(table);
        store.rawRun(`DELETE FROM ${table} WHERE data ->> 'ztype' IN (SELECT value FROM json_each(?))`, [JSON.stringify(tables)]);
      }
    },
  },
  onWrite(write, app) {
    const { action, table, record, reason, into } = write;
    if (action === 'delete' && reason === leftOrganization)
      for (const { id } of linksOf(app, table, record.id)) void app.store.patch('sync_link', id, { hasLeft: true });
    if (into) void followMergeHere(app, table, record, into);
    return app.use(_syncCore).follow(write);
  },
  start(app) {
    app.every('changes for other CRMs', 30_000, () => app.config.isLocked() || _syncReady(app).drain());
    followSetting(
      app,
      ({ hubspotToken, sfOAuth, dynOAuth }) => [hubspotToken, sfOAuth?.refreshToken, dynOAuth?.refreshToken].join(' '),
      'what waited for a sign-in to another CRM',
      () => _syncReady(app).goOn(),
    );
    app.every('reading other CRMs again', 60_000, () => app.config.isLocked() || _syncReady(app).pullDue());
  },
};
