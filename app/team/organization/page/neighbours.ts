import type { Html } from '#core/page/html.ts';
import type { ToCome } from '#core/page/to-come.ts';
import type { OrgMember } from '../shared/organization.ts';

/** What the organization's screens call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** The marks and controls of a member's row. */
  _zvItBadge(member: OrgMember): Html | '';
  _zvItBtn(installId: string, member: OrgMember, isSelf: boolean): Html | '';
  _ldBtn(installId: string, name: string): Html | '';
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
