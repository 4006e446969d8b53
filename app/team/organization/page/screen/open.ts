import './organization.css';
import { ask } from '#core/page/ask.ts';
import { html } from '#core/page/html.ts';
import { card, pageHead } from '#core/page/kit.ts';
import { showTogether } from '#core/page/show-together.ts';
import { orgRecord } from '../../shared/routes.ts';
import { _orgAdminLoad } from './admin.ts';
import { _orgWatchTick, drawJoinBox } from './membership.ts';
import { _orgRenderTeam, rosterCard } from './people.ts';
import { _orgRender } from './record.ts';
import { _orgData, _orgKeep } from './state.ts';

export * from './admin.ts';
export * from './it-administrator.ts';
export { _orgClaim, _orgLeave, _orgOpenPairing, _orgWatchTick } from './membership.ts';
export * from './people.ts';
export * from './record.ts';

const watchedMs = 20_000;
let watch: ReturnType<typeof setInterval> | undefined;

export async function openOrganization(place: HTMLElement): Promise<void> {
  const isNew = !place.querySelector('#orgRecordMount');
  if (isNew)
    place.innerHTML = html`${pageHead({ title: 'Organization' })}<div class="org-page">
      <div>${card({ title: 'Your organization', body: html`<div id="orgJoinMount"></div><div id="orgRecordMount">Loading...</div>` })}${rosterCard()}</div>
      <div id="orgAdminMount"></div></div>`.text;
  watch ??= setInterval(() => void _orgWatchTick(), watchedMs);
  const drawn = _orgOpen();
  if (isNew) void showTogether(place.querySelector('.org-page'), drawn);
  await drawn;
}

export async function _orgOpen(): Promise<void> {
  const answer = await ask(orgRecord, {});
  // An empty form would be written over what could not be read.
  if (answer.ok) _orgKeep.record(answer.org);
  else if (!_orgData) throw new Error(answer.error);
  _orgRender();
  await _orgAdminLoad();
  drawJoinBox();
  await _orgRenderTeam();
}
