import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Gated, OrgSecurity, PolicyStatus, Reason } from '../shared/policy.ts';

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** Why the app may not serve data now, beside the disk and the App Lock. Asked at each request, so it only looks at what it knows. */
    policyReasons?(app: App): Reason[];
  }
}

export interface Policy {
  /** Waits for the disk check where it is due, or when forced. */
  status(force?: boolean): Promise<PolicyStatus>;
  /** Nothing when a request for this path may go on. */
  gate(pathname: string): Gated | undefined;
}
export const policy: Service<Policy> = service('the security policy');

/** What the organization asks of this computer. */
export const orgSecurity: Service<() => OrgSecurity> = service('the organization’s device rules');
