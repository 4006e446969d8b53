// Joining an organization by a short code, leaving it, and following what its administrators do meanwhile.
import { ask } from '#core/page/ask.ts';
import { drawInto, say, setValue, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field } from '#core/page/kit.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showConfirm } from '#core/page/questions.ts';
import * as routes from '../../shared/routes.ts';
import { normalCode } from '../first-org.ts';
import { _orgAdminLoad } from './admin.ts';
import { _orgRenderTeam } from './people.ts';
import { _orgAdminData, _orgData } from './state.ts';

/** Read from what `_orgAdminLoad` has brought. */
export function drawJoinBox(): void {
  // Nobody knows yet whether this computer belongs to an organization.
  if (!_orgAdminData) return drawInto('orgJoinMount', html``);
  const { orgId, org, notMember, paired, isAdmin, asked } = _orgAdminData;
  const name = org?.name || _orgData?.name || 'an organization';
  const place = orgId && !notMember;
  const code = field({
    label: 'Code',
    more: {
      id: 'orgClaimCode',
      'data-enter': true,
      placeholder: 'ZV-XXXX-XXXX',
      class: 'num org-code',
      autocapitalize: 'characters',
      spellcheck: 'false',
    },
    end: button({ label: 'Join organization', small: true, kind: 'line', press: call('_orgClaim') }),
  });
  const typedCode = typed('orgClaimCode');
  drawInto(
    'orgJoinMount',
    html`${place && html`<p class="org-place">You are in <b>${name}</b> ${button({ label: 'Leave', small: true, press: call('_orgLeave') })}</p>`}
      ${place && !paired && !isAdmin && html`<p class="soon">This computer doesn’t hold your organization’s key, so no accounts of your team come here. Ask an administrator for the whole team invite.</p>`}
      ${notMember && html`<p class="soon">You are no longer a member of your organization.</p>`}
      ${asked && html`<p class="soon">${asked} has your request. An administrator has to approve it.</p>`}
      ${code}<p id="orgClaimMsg" class="says" role="status"></p>
      <p class="hint">${place ? 'Another code moves this computer to that organization. What you made yourself stays.' : 'A whole team invite works here, too. To found your own organization:'}
        ${button({ label: 'Open Dave Ridu', small: true, press: call('_orgOpenPairing') })}</p>`,
  );
  setValue('orgClaimCode', typedCode);
  // Until this computer has a name of its own for it.
  document.getElementById('orgName')?.setAttribute('placeholder', org?.name ?? 'Your company');
}

async function drawAgain(): Promise<void> {
  await Promise.all([_orgAdminLoad(), _orgRenderTeam()]);
  drawJoinBox();
}
/** Somebody who has just joined may be made an administrator in the next moments. */
function drawAgainLater(...delays: number[]): void {
  for (const ms of delays) setTimeout(() => shownPanel() === 'organization' && void drawAgain(), ms);
}

export async function _orgClaim(): Promise<void> {
  const code = normalCode(typed('orgClaimCode'));
  if (!code) return say('orgClaimMsg', 'Enter your code.', 'late');
  say('orgClaimMsg', 'Joining…');
  const answer = await ask(routes.claimCode, { code });
  if (!answer.ok) return say('orgClaimMsg', answer.error || 'Could not join.', 'late');
  setValue('orgClaimCode', '');
  if (answer.pending) return drawAgain();
  on.showToast({ kind: 'success', title: `Joined ${answer.orgName || 'organization'}` });
  await drawAgain();
  drawAgainLater(1800, 5000);
  void on._rsBootStatus();
}

export async function _orgLeave(): Promise<void> {
  if (!(await showConfirm('Leave this organization?', ['What it shared with you is erased here. What you made yourself stays.'], 'Leave')))
    return;
  const answer = await ask(routes.leaveOrg, {});
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Not left', msg: answer.error || 'Could not leave.' });
  on.showToast({ kind: 'success', title: 'Left organization', msg: 'Dave Ridu for that org is cleared too. Join another with its code.' });
  await drawAgain();
  drawAgainLater(1800);
  void on._tsPanelRender();
  void on._rsBootStatus();
}

export async function _orgOpenPairing(): Promise<void> {
  on.goPanel('config');
  await on._cfgSub('integrations', 'team');
}

/** Other than before once somebody came, left or asked to join. */
function standing({ orgId, isAdmin, isIt, notMember, org, asked }: routes.OrgAdmin): string {
  const active = Object.values(org?.members ?? {}).filter(({ status }) => status !== 'inactive');
  const counts = [active.length, ...[org?.members, org?.invites, org?.pending].map((map) => Object.keys(map ?? {}).length)];
  return [orgId, isAdmin, isIt, notMember, asked, ...counts].join('|');
}

/** Shows what changed in the organization while its page is up. */
export async function _orgWatchTick(): Promise<void> {
  if (shownPanel() !== 'organization' || document.hidden) return;
  const answer = await ask(routes.orgAdmin, {});
  if (answer.ok && (!_orgAdminData || standing(answer) !== standing(_orgAdminData))) await drawAgain();
}
