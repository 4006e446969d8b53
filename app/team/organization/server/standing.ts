import { setTimeout as pause } from 'node:timers/promises';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Organization, OrgStanding } from '../shared/organization.ts';
import { askOwn, organizationOf } from './service.ts';

const renewedMs = 60_000;
const patienceMs = 3000;

/** What the organization service last told of this install's organization. */
export interface Standing {
  /** Asks it now. Throws its refusal. */
  read(): Promise<OrgStanding>;
  /** For lists that must not wait for a network: what is known, renewed behind the reader's back. */
  known(): Promise<Organization | undefined>;
  /** What is known is out of date: the next reader waits for the new state. */
  changed(): void;
}
export const standing: Service<Standing> = service('this install’s place in its organization');

export function makeStanding(app: App): Standing {
  let told: { orgId: string; at: number; org: Organization | undefined } | undefined;
  let reading: Promise<unknown> | undefined;

  async function read(): Promise<OrgStanding> {
    const orgId = organizationOf(app.loadConfig());
    const answer = await askOwn(app, 'Read the people and rules of your organization', 'get');
    told = { orgId, at: app.now(), org: answer.org };
    return answer;
  }
  return {
    read,
    async known() {
      const orgId = organizationOf(app.loadConfig());
      if (!orgId) return undefined;
      if (told?.orgId !== orgId) told = undefined;
      if (!told || app.now() - told.at > renewedMs) {
        reading ??= read()
          .catch(() => {})
          .finally(() => (reading = undefined));
        if (!told?.at) await Promise.race([reading, pause(patienceMs, undefined, { ref: false })]);
      }
      return told?.org;
    },
    changed() {
      if (told) told.at = 0;
    },
  };
}
