import '#core/shared/self.ts';
import '../shared/config.ts';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { RecSync, Team } from '../shared/record-sync.ts';

/** What the settings come to. */
export interface RecSyncView extends Pick<RecSync, 'enabled' | 'send' | 'recv' | 'defaultAud' | 'circle' | 'hubInst' | 'hubFields'> {
  /** Paired, and no IT administrator's computer: changes are noted and carried. */
  on: boolean;
  paired: boolean;
  /** It takes no part now, but did before: colleagues may still have records of the user's. */
  hasLeft: boolean;
  /** Empty while the App Lock is engaged: nothing is carried then. */
  key: string;
  orgId: string;
  follows: string[] | undefined;
  team: Team | undefined;
  teams: Record<string, Team>;
  hub: boolean;
  backupPolicy: RecSync['backupPolicy'];
  installId: string;
}

/** Territories are drawn in one place, and customer numbers given there. */
const usualHubFields = ['territory', 'customerNumber'];

export const isInstallId = (id: unknown): id is string => typeof id === 'string' && /^inst_[\da-f]+$/.test(id);
const installs = (ids: unknown): string[] => (Array.isArray(ids) ? [...new Set(ids.filter(isInstallId))] : []);

function viewOf({ loadConfig, config: { isLocked } }: App): RecSyncView {
  const config = loadConfig();
  const { orgSyncKey: key = '', orgSyncOrgId: orgId = '', orgSyncHub, installId = '', recSync = {} } = config;
  // Behind the App Lock the key only reads as missing.
  const paired = Boolean(orgId && (key || isLocked()));
  const {
    enabled,
    it,
    send = {},
    recv = {},
    defaultAud,
    circle,
    follows,
    team,
    teams = {},
    hubInst = '',
    hubFields,
    backupPolicy,
    orgShare,
    purgedAt,
  } = recSync;
  return {
    on: paired && !it,
    paired,
    hasLeft: !paired && Boolean(purgedAt),
    // Where everyone shares with everyone, only who said no does not.
    enabled: (enabled ?? orgShare === 'org') && !it,
    send,
    recv,
    key,
    orgId,
    defaultAud: defaultAud === 'circle' || defaultAud === 'none' ? defaultAud : 'org',
    circle: installs(circle),
    follows: follows && installs(follows),
    team: team === '*' ? team : team && installs(team),
    teams,
    hub: Boolean(orgSyncHub),
    hubInst,
    hubFields: hubFields?.length ? hubFields : usualHubFields,
    backupPolicy: backupPolicy === 'include' ? backupPolicy : 'exclude',
    installId,
  };
}

/** Asked on every write, so it is made anew only after the configuration was saved or unlocked. */
export function make_rsCfg(app: App): () => RecSyncView {
  let version: number | undefined;
  let view: RecSyncView;
  return () => {
    if (version !== app.config.version()) {
      view = viewOf(app);
      version = app.config.version();
    }
    return view;
  };
}
export const _rsCfg: Service<() => RecSyncView> = service('the settings of record sync');

/** Whose changes are applied as they come. */
export function isFollowed({ follows, team }: RecSyncView, installId: string): boolean {
  return !follows || follows.includes(installId) || team === '*' || Boolean(team?.includes(installId));
}
