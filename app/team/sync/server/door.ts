import { service, type Service } from '#core/server/feature.ts';
import type { OrgMember } from './org-function.ts';

export interface Teammates {
  /** The name of the person behind an install id; empty when nobody knows it. */
  _fcNameOf(installId: string): Promise<string>;
  /** The members of the user's organization, by install. */
  members(): Promise<Record<string, OrgMember>>;
  /** The same without a wait, as they were last read. */
  knownMembers(): Record<string, OrgMember>;
}
export const teammates: Service<Teammates> = service('teammates');
