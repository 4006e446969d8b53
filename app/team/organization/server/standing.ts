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
  let told: { orgId: string; org: Organization | undefined } | undefined;
  /** When the service was last asked, with or without an answer: while it is away, nobody waits for it again and again. */
  let askedAt = -Infinity;
  let reading: Promise<unknown> | undefined;

  async function read(): Promise<OrgStanding> {
    const orgId = organizationOf(app.loadConfig());
    askedAt = app.now();
    const answer = await askOwn(app, 'Read the people and rules of your organization', 'get');
    told = { orgId, org: answer.org };
    return answer;
  }
  return {
    read,
    async known() {
      const orgId = organizationOf(app.loadConfig());
      if (!orgId) return undefined;
      if (told && told.orgId !== orgId) [told, askedAt] = [undefined, -Infinity];
      const isNew = askedAt === -Infinity;
      if (Math.abs(app.now() - askedAt) > renewedMs) {
        reading ??= read()
          .catch(() => {})
          .finally(() => (reading = undefined));
        if (isNew) await Promise.race([reading, pause(patienceMs, undefined, { ref: false })]);
      }
      return told?.org;
    },
    changed() {
      askedAt = -Infinity;
    },
  };
}
