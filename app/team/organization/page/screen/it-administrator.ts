// Who manages the organization's rules and takes no part in its sharing.
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, pill } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import type { OrgMember } from '../../shared/organization.ts';
import { setIt } from '../../shared/routes.ts';

export const _zvItBadge = ({ it }: OrgMember): Html => (it ? pill('IT') : html``);

/** The control of a member's row; nobody changes their own part. */
export function _zvItBtn(installId: string, { it, status, name, email }: OrgMember, isSelf: boolean): Html {
  if (isSelf || status === 'inactive') return html``;
  return button({ label: it ? 'Not IT' : 'Make IT admin', small: true, press: call('_zvItSet', installId, !it, name || email) });
}

export async function _zvItSet(installId: string, it: boolean, name: string): Promise<void> {
  const lines = it
    ? ['They may then change the rules and the members of your organization.', 'Their computer stops sharing records with the team.']
    : ['They can no longer change the rules and the members of your organization.'];
  const title = it ? `Make ${name} an IT administrator?` : `Is ${name} no IT administrator any more?`;
  if (!(await showConfirm(title, lines, it ? 'Make IT admin' : 'Take it back'))) return;
  const answer = await ask(setIt, { installId, it });
  if (!answer.ok) on.showToast({ kind: 'error', title: 'Not changed', msg: answer.error });
  await on._orgAdminLoad();
}
