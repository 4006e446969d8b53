// The settings of record sync: what goes out, what comes in, and what an administrator rules for everyone.
import { ask } from '#core/page/ask.ts';
import { drawInto, isTicked, say, typed } from '#core/page/form-lines.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { call, checked, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, facts, field, select, sectionHead, toggle, tryAgain } from '#core/page/kit.ts';
import { rememberFolds } from '#core/page/open-folds.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { Refused } from '#core/shared/route.ts';
import { pullJournal, pushJournal } from '#team/organization/shared/routes.ts';
import type { Team } from '../../shared/record-sync.ts';
import {
  pullFeed,
  saveOrgRules,
  saveSyncSettings,
  saveTeam,
  sendEverything,
  setShareDefault,
  shareDefault,
  syncLog,
  syncNow,
  syncStatus,
  type SyncSettings,
  type SyncStatus,
} from '../../shared/routes.ts';
import { peopleOf } from '../../shared/people.ts';
import { _rsBootStatus } from '../chips.ts';

/** The organization's teams as last read, by manager. */
export let _rsTeams: Record<string, Team> = {};

const tell = (kind: 'success' | 'error' | 'info', title: string, msg?: string): void => void on.showToast({ kind, title, msg });
const when = (at: string): string =>
  at ? `${nearDay(at)}, ${new Date(at).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' })}` : 'never';

function typeRows({ types }: SyncStatus): Html {
  const line = ({ type, label, count, send, recv }: SyncStatus['types'][number]): Html =>
    html`<tr><td>${label}</td><td class="num">${count.toLocaleString('en-US')}</td>
      <td>${checkbox({ label: '', checked: send, change: call('_rsSetType', 'send', type, checked), more: { 'aria-label': `Send ${label}` } })}</td>
      <td>${checkbox({ label: '', checked: recv, change: call('_rsSetType', 'recv', type, checked), more: { 'aria-label': `Take in ${label}` } })}</td></tr>`;
  return html`<details><summary>What is sent and taken in</summary>
    <table class="rs-types"><thead><tr><th>Records</th><th>Here</th><th>Send</th><th>Take in</th></tr></thead><tbody>${types.map(line)}</tbody></table></details>`;
}

function audience({ defaultAud, circle, members }: SyncStatus): Html {
  const choices = [
    { value: 'org', label: 'Everyone in the organization' },
    { value: 'circle', label: 'My circle' },
    { value: 'none', label: 'Nobody, until I share it' },
  ];
  const person = ({ label, installs }: ReturnType<typeof peopleOf>[number]): Html =>
    checkbox({
      label,
      checked: installs.some((id) => circle.includes(id)),
      value: installs.join(' '),
      change: call('_rsCircleSave'),
      more: { class: 'chk rsCircleCb' },
    });
  return html`${select({ label: 'Reach', value: defaultAud, choices, change: call('_rsSetAudience', value) })}
    ${members.length > 0 && html`<details><summary>My circle</summary><div class="rs-ticks">${peopleOf(members).map(person)}</div></details>`}`;
}

/** Rules that hold for every install; the service refuses them from anyone else. */
function rules({ isAdmin, hub, members, hubFields, backupPolicy, me }: SyncStatus, share: string): Html | '' {
  if (!isAdmin && !hub) return '';
  // The organization knows the other computers of each.
  const people = peopleOf([{ installId: me, name: 'You', email: '' }, ...members]).map(({ label, installs }) => ({
    label,
    value: installs[0]!,
  }));
  return html`${sectionHead({ title: 'For the whole organization' })}
    ${select({
      label: 'New records',
      value: share,
      choices: [
        { value: 'org', label: 'Everyone shares them with everyone' },
        { value: 'own', label: 'Each person chooses who gets theirs' },
      ],
      change: call('_rsShareDefaultSave', value),
    })}
    ${select({
      label: 'Backups',
      value: backupPolicy,
      choices: [
        { value: 'exclude', label: 'Leave out what was shared' },
        { value: 'include', label: 'May hold what was shared' },
      ],
      change: call('_rsBackupPolicySave', value),
    })}
    ${field({
      label: 'Hub fields',
      hint: 'Only the hub’s install sets these; everyone else reads them.',
      value: hubFields.join(', '),
      end: button({ label: 'Save', small: true, press: call('_rsHubFieldsSave') }),
      more: { id: 'rsHubFields', 'data-enter': true },
    })}
    <details><summary>Teams: a manager sees all that their team shares</summary>
      ${select({
        label: 'Manager',
        choices: [{ value: '', label: 'Pick a manager' }, ...people],
        change: call('_rsTeamEdit', value),
        more: { id: 'rsTeamMgr' },
      })}
      <div class="rs-ticks">${checkbox({ label: 'The whole organization', change: call('_rsTeamAll', checked), more: { id: 'rsTeamAll' } })}${people.map((one) => checkbox({ ...one, more: { class: 'chk rsTeamCb' } }))}</div>
      <div class="acts">${button({ label: 'Save team', kind: 'line', press: call('_rsTeamSaveTicked') })}</div>
    </details>`;
}

async function drawLog(): Promise<void> {
  const answer = await ask(syncLog, {});
  const rows = answer.ok ? answer.rows : [];
  const line = ({ at, text, err }: (typeof rows)[number]): Html =>
    html`<li class="${err ? 'late' : ''}"><span class="num muted">${when(at)}</span> ${text}</li>`;
  drawInto(
    'rsLog',
    rows.length ? html`<details><summary>What happened lately</summary><ul class="rs-log">${rows.map(line)}</ul></details>` : html``,
  );
}

const standing = ({ state, pending, keptOff }: SyncStatus): Html =>
  facts([
    ['Last sent', when(state.lastPush)],
    ['Last taken in', when(state.lastPull)],
    ['Waiting to leave', counted(pending, 'change')],
    ['Kept to yourself', counted(keptOff, 'record')],
  ]);

const standingMs = 20_000;
let readingAgain: ReturnType<typeof setInterval> | undefined;

/** The exchange goes on by itself while the page is open. */
async function readStanding(): Promise<void> {
  const place = document.getElementById('rsStanding');
  if (!place) return clearInterval(readingAgain);
  if (document.hidden || !place.checkVisibility()) return;
  const status = await ask(syncStatus, {});
  if (status.ok) drawInto('rsStanding', standing(status));
}

let membersShown = 0;

/** Somebody may have joined since the members were last read. Where the network hangs, those who are known are there at once. */
export async function addNewcomers(): Promise<void> {
  const status = await ask(syncStatus, { fresh: true });
  if (status.ok && status.members.length !== membersShown) await _rsPanelRender();
}

export async function _rsPanelRender(): Promise<void> {
  const place = document.getElementById('rsPanelMount');
  if (!place) return;
  const [status, standard] = await Promise.all([ask(syncStatus, {}), ask(shareDefault, {})]);
  if (!status.ok) return drawInto('rsPanelMount', empty({ text: status.error, action: tryAgain(call('_rsPanelRender')), alert: true }));
  const { paired, enabled, offers, orgMismatch, seatOrg } = status;
  [_rsTeams, membersShown] = [status.teams, status.members.length];
  if (!paired)
    return drawInto(
      'rsPanelMount',
      empty({
        text: `${seatOrg ? 'Paste your team invite at Dave Ridu' : 'Join your organization'}, and the accounts that you share stay in step with your team’s.`,
      }),
    );
  // Every tick draws the panel anew, and the next one is often beside it.
  const [focusAgain, unfoldAgain] = [rememberFocus(), rememberFolds(place)];
  drawInto(
    'rsPanelMount',
    html`${orgMismatch && html`<p class="soon">This computer holds the key of another organization than the one it is a member of. Join again with an invite of yours.</p>`}
      ${toggle({ label: 'Share my records with my team', checked: enabled, change: call('_rsSetEnabled', checked) })}
      <div id="rsStanding">${standing(status)}</div>${offers > 0 && html`<p>${button({ label: `${counted(offers, 'account')} offered to you`, small: true, press: call('_rsOffersLook') })}</p>`}
      <div class="acts">${button({ label: 'Sync now', kind: 'line', press: call('_rsNow', element) })}
        ${button({ label: 'Sync everything', kind: 'line', press: call('_syncAllNow', element) })}
        ${button({ label: 'Send everything again', press: call('_rsResend', element) })}</div>
      <p id="rsPanelMsg" class="says" role="status"></p>
      ${audience(status)}${typeRows(status)}${rules(status, standard.ok ? standard.share : 'own')}<div id="rsLog"></div>`,
  );
  unfoldAgain();
  focusAgain(place);
  await drawLog();
  clearInterval(readingAgain);
  readingAgain = setInterval(() => void readStanding(), standingMs);
}

/** All four ways in which this install and its team exchange news, one after the other. */
export async function _syncAllNow(pressed: HTMLButtonElement): Promise<void> {
  Object.assign(pressed, { disabled: true, textContent: 'Syncing…' });
  await ask(pushJournal, {});
  await ask(syncNow, {});
  await ask(pullFeed, {});
  await ask(pullJournal, {});
  await _rsPanelRender();
  await on._tsPanelRender();
}

export async function _rsSet(change: SyncSettings): Promise<void> {
  const answer = await ask(saveSyncSettings, change);
  if (!answer.ok) tell('error', 'Shared records', answer.error || 'could not save');
  else if (change.enabled) {
    const { seeded } = answer;
    const words =
      seeded?.ok && seeded.records
        ? `Sending your ${counted(seeded.records, 'record')} to the team now; theirs arrive over the next few minutes.`
        : 'Checking for your team’s records now.';
    tell('success', 'Shared records on', words);
  }
  await _rsBootStatus();
  await _rsPanelRender();
}
export const _rsSetEnabled = (enabled: boolean): Promise<void> => _rsSet({ enabled });
export const _rsSetAudience = (defaultAud: string): Promise<void> => _rsSet({ defaultAud } as SyncSettings);
export const _rsSetType = (way: 'send' | 'recv', type: string, isOn: boolean): Promise<void> => _rsSet({ [way]: { [type]: isOn } });
const ticked = (name: string): string[] => [...document.querySelectorAll<HTMLInputElement>(`.${name}:checked`)].map((tick) => tick.value);
export const _rsCircleSave = (): Promise<void> => _rsSet({ circle: ticked('rsCircleCb').flatMap((installs) => installs.split(' ')) });

export async function _rsNow(pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  say('rsPanelMsg', 'Syncing…');
  const answer = await ask(syncNow, {});
  if (answer.ok) {
    const { push, pull } = answer;
    const why = push.ok && pull.ok ? undefined : push.error || pull.error || push.skipped || pull.skipped;
    if (push.ok || pull.ok) tell('success', `Sent ${push.pushed ?? 0} · took in ${pull.applied ?? 0}`, why);
    else tell('error', 'Sync did not run', why);
  }
  await _rsPanelRender();
}

export async function _rsResend(pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  const answer = await ask(sendEverything, {});
  if (answer.ok) {
    const queued = `${counted(answer.records, 'record')} and ${counted(answer.links, 'link')} queued.`;
    tell('success', 'Sending everything again', `${queued} A teammate’s newer edits still win on their side.`);
  } else tell('error', 'Could not queue', answer.error || (answer as { skipped?: string }).skipped);
  await _rsPanelRender();
}

/** Shows whom a manager's team holds. */
export function _rsTeamEdit(manager: string): void {
  const team = _rsTeams[manager];
  const picker = document.getElementById('rsTeamMgr') as HTMLSelectElement | null;
  if (picker) picker.value = manager;
  const all = document.getElementById('rsTeamAll') as HTMLInputElement | null;
  if (all) all.checked = team === '*';
  for (const tick of document.querySelectorAll<HTMLInputElement>('.rsTeamCb')) {
    tick.checked = Array.isArray(team) && team.includes(tick.value);
    tick.disabled = tick.value === manager;
  }
  if (team === '*') _rsTeamAll(true);
}
export function _rsTeamAll(isAll: boolean): void {
  const manager = typed('rsTeamMgr');
  for (const tick of document.querySelectorAll<HTMLInputElement>('.rsTeamCb')) tick.disabled = isAll || tick.value === manager;
}

export async function _rsTeamSave(manager: string, of: Team | null): Promise<void> {
  if (!manager) return tell('error', 'Pick a manager first');
  const answer = await ask(saveTeam, { managerInstallId: manager, of });
  if (!answer.ok) tell('error', 'Teams', answer.error || 'could not save');
  else if (answer.of) tell('success', 'Team saved', 'They see everything their team shares from now on.');
  else tell('success', 'Team removed');
  await _rsPanelRender();
}
export function _rsTeamSaveTicked(): Promise<void> {
  const team = ticked('rsTeamCb:not(:disabled)');
  return _rsTeamSave(typed('rsTeamMgr'), isTicked('rsTeamAll') ? '*' : team.length ? team : null);
}

async function saved(
  title: string,
  asked: Promise<object | Refused>,
  done: (answer: object) => [title: string, msg?: string],
): Promise<void> {
  const answer = (await asked) as { ok?: boolean; error?: string };
  if (answer.ok) tell('success', ...done(answer));
  else tell('error', title, answer.error || 'could not save');
  await _rsPanelRender();
}

export function _rsBackupPolicySave(backup: string): Promise<void> {
  const words =
    backup === 'include'
      ? 'Members may include the org’s shared data in their backups.'
      : 'Members’ backups leave the org’s shared data out.';
  return saved('Backup policy', ask(saveOrgRules, { backup: backup as 'include' | 'exclude' }), () => ['Backup policy saved', words]);
}

export function _rsHubFieldsSave(): Promise<void> {
  const hubFields = typed('rsHubFields')
    .split(/[\s,]+/)
    .filter(Boolean);
  return saved('Hub fields', ask(saveOrgRules, { hubFields }), (answer) => [
    'Hub fields saved',
    (answer as { hubFields: string[] }).hubFields.join(', '),
  ]);
}

export function _rsShareDefaultSave(share: string): Promise<void> {
  return saved('New records', ask(setShareDefault, { share }), () => ['Saved']);
}
