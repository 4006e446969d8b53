// The Dave Ridu card of the settings: the organization's key, the hub, and what the team has done lately.
import './pairing-card.css';
import { ask } from '#core/page/ask.ts';
import { drawInto, formFoot, say, typed } from '#core/page/form-lines.ts';
import { call, checked, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, field, sectionHead, textArea, toggle } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { Refused } from '#core/shared/route.ts';
import { localFormat, type LocalFormat } from '#book/records/shared/local-format.ts';
import * as routes from '../shared/routes.ts';
import { normalCode } from './first-org.ts';

const status = 'tsPanelMsg';
const mount = 'tsPanelMount';
const newestShown = 8;

export async function openPairing(place: HTMLElement): Promise<void> {
  place.innerHTML = card({ title: 'Dave Ridu', body: html`<div id="${mount}"></div>` }).text;
  await _tsPanelRender();
}

export function _tsMsg(words: string, isError = false): void {
  say(status, words, isError ? 'late' : 'muted');
}

function joinForm(isPaired: boolean): Html {
  const paste = field({
    label: isPaired ? 'Another invite' : 'Team invite',
    more: { id: 'tsInvite', 'data-enter': true, placeholder: 'zvteam1:… or zvorg1:…', spellcheck: 'false' },
    end: button({ label: isPaired ? 'Replace the key' : 'Join', small: true, kind: 'line', press: call('_tsImportKey', isPaired) }),
  });
  return isPaired ? html`<details><summary>Join with another organization’s invite</summary>${paste}</details>` : paste;
}

function pairedControls({ isHub, isOn }: { isHub: boolean; isOn: boolean }): Html {
  return html`${toggle({ label: 'Dave Ridu is on', checked: isOn, change: call('_tsToggle', checked) })}
    <div id="tsCorpMount"></div>
    <div id="tsPairingBox" hidden>${textArea({ label: 'Pairing string', rows: 2, more: { id: 'tsPairing', readonly: true } })}</div>
    ${formFoot(
      status,
      button({ label: 'Push now', kind: 'line', press: call('_tsPushNow') }),
      isHub
        ? button({ label: 'Pull now', kind: 'line', press: call('_tsHubPull') })
        : button({ label: 'Make this the hub', press: call('_tsClaimHub') }),
      button({ label: 'Pairing string', press: call('_tsShowPairing') }),
      button({ label: 'Organization', press: call('goPanel', 'organization') }),
    )}`;
}

function waitingBanner({ orgName, orgId, at }: { orgName: string; orgId: string; at: string }): Html {
  return html`<div class="ts-waiting" id="tsWaiting"><p><b>Waiting for approval</b> — your request to join <b>${orgName || orgId || 'the organization'}</b> is with its administrator${at && ` (sent ${nearDay(at)})`}.
    The organization’s key arrives here once they approve.</p>${button({ label: 'Check again', small: true, kind: 'line', press: call('_zvTsCheckJoin', element) })}</div>`;
}

/** What somebody reads whose computer holds no key. */
function whyNoKey({ isMember, wasRemoved }: { isMember: boolean; wasRemoved: boolean }): string {
  if (wasRemoved) return 'You are no longer a member of your organization. To come back, ask an administrator for a new invite.';
  if (isMember)
    return 'This computer doesn’t hold your organization’s key yet. Ask an administrator for the whole team invite, and paste it here.';
  return 'Your team’s computers keep their accounts in step, and a manager sees the work without anyone reporting it. Personal accounts never leave.';
}

export async function _tsPanelRender(): Promise<void> {
  if (!document.getElementById(mount)) return;
  const [state, waiting] = await Promise.all([ask(routes.pairingState, {}), ask(routes.pendingJoin, {})]);
  if (!state.ok) return drawInto(mount, html`<p class="late">${state.error}</p>`);
  const pending = waiting.ok && waiting.pending;
  const text = typed('tsInvite');
  const make = button({ label: state.isMember ? 'Make the key' : 'Found an organization', kind: 'line', press: call('_tsMintKey') });
  const begin = html`<p>${whyNoKey(state)}</p>
    ${joinForm(false)}
    ${formFoot(status, state.wasRemoved ? html`` : make, button({ label: 'Join with a short code', press: call('goPanel', 'organization') }))}`;
  drawInto(mount, html`${pending && waitingBanner(pending)}${state.paired ? html`${pairedControls(state)}${joinForm(true)}` : begin}`);
  const input = document.getElementById('tsInvite') as HTMLInputElement | null;
  if (input) input.value = text;
  if (state.paired) await _tsCorpRender();
}

/** Does what was asked for; a refusal stands in the card’s own line. */
async function settle<Answer extends { ok: true }>(
  asked: Promise<Answer | Refused>,
  failed: string,
  done: (answer: Answer) => unknown,
): Promise<void> {
  const answer = await asked;
  if (answer.ok) await done(answer);
  else _tsMsg(answer.error || failed, true);
}
const success = (title: string, msg?: string): void => void on.showToast({ kind: 'success', title, msg });

/** Shows the card, and whatever else depends on the organization's key, as they are now. */
async function keyChanged(): Promise<void> {
  await Promise.all([_tsPanelRender(), on._rsBootStatus(), on._rsPanelRender()]);
}

export async function _tsImportKey(force: boolean): Promise<void> {
  const invite = normalCode(typed('tsInvite'));
  if (!invite) return _tsMsg('Paste the team invite or pairing string from your org admin first.', true);
  const question = 'Replace the org key on this install with the one in this string?';
  const erased = 'What the last one shared with you is erased here. What you made yourself stays.';
  if (force && !(await showConfirm(question, ['This install then syncs with that org instead.', erased], 'Replace'))) return;
  _tsMsg('Joining…');
  await settle(ask(routes.joinTeam, { invite, force }), 'Not a valid team invite or pairing string.', async (answer) => {
    const { claimed, orgName, orgId, fingerprint, pending } = answer;
    (document.getElementById('tsInvite') as HTMLInputElement).value = '';
    if (!pending) {
      const outcome = claimed === 'claimed' ? 'You are a member' : claimed === 'held' ? 'You were a member already' : 'Key imported';
      success(`${outcome} · paired with ${orgName || orgId || 'your org'}`, `Dave Ridu is on. Key ${fingerprint}.`);
    }
    _tsMsg('');
    await keyChanged();
  });
}

export const _tsMintKey = (): Promise<void> =>
  settle(ask(routes.mintKey, {}), 'Could not mint the key.', ({ fingerprint }) => {
    success('Org key minted', `Fingerprint ${fingerprint}`);
    return keyChanged();
  });

export async function _tsShowPairing(): Promise<void> {
  const box = document.getElementById('tsPairingBox');
  if (!box) return;
  if (!box.hidden) return void (box.hidden = true);
  await settle(ask(routes.pairingKey, {}), 'No pairing available.', ({ pairing }) => {
    (document.getElementById('tsPairing') as HTMLTextAreaElement).value = pairing;
    box.hidden = false;
  });
}

export const _tsClaimHub = (): Promise<void> =>
  settle(ask(routes.claimHub, {}), 'Could not claim the hub.', () => {
    success('This install is now the org hub', 'It pulls the team journal every 10 minutes.');
    return _tsPanelRender();
  });

export async function _tsHubPull(): Promise<void> {
  _tsMsg('Pulling…');
  await settle(ask(routes.pullJournal, { force: true }), 'Pull failed.', async ({ applied, undecryptable }) => {
    _tsMsg(`Materialized ${counted(applied, 'event')}${undecryptable ? `, ${undecryptable} unreadable` : ''}.`);
    await _tsCorpRender();
  });
}

export async function _tsPushNow(): Promise<void> {
  _tsMsg('Pushing…');
  const answer = await ask(routes.pushJournal, { force: true });
  const { skipped } = answer as { skipped?: string };
  if (!answer.ok) return _tsMsg(skipped ? `Skipped: ${skipped}` : answer.error || 'Push failed.', true);
  await _tsPanelRender();
  _tsMsg(`Pushed ${counted(answer.pushed, 'event')}.`);
}

export async function _tsToggle(enabled: boolean): Promise<void> {
  const answer = await ask(routes.enableSync, { enabled });
  if (answer.ok && answer.enabled) success('Dave Ridu on', 'Journaled work-side events will push hourly.');
  else if (answer.ok) success('Dave Ridu off');
  await _tsPanelRender();
}

function whatHappened({ kind, entityRef, payload }: routes.TeamEvent): string {
  const { name = '', email = '' } = entityRef;
  const said = (key: string): string => String(payload[key] ?? '');
  if (kind === 'note') return said('body').slice(0, 90);
  if (kind === 'contact_new') return `added ${name || email || 'a contact'}`;
  if (kind === 'stage_change') return `${name || 'deal'}: ${said('from') || '?'} → ${said('to') || '?'}`;
  return kind === 'stop_signal' ? `${name || email} — ${said('status') || 'stopped'}` : '';
}

const tones: Record<string, string> = { note: 'ok', contact_new: 'accent', stage_change: 'soon', stop_signal: 'late' };
export const time: LocalFormat = localFormat(undefined, {
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});

function eventLine(event: routes.TeamEvent): Html {
  const { kind, entityRef, mine, authorEmail, t } = event;
  const what = [whatHappened(event), entityRef.company && `@ ${entityRef.company}`].filter(Boolean).join(' ');
  const who = mine ? 'you' : authorEmail.split('@')[0] || '?';
  return html`<p class="ts-event"><span class="${tones[kind] ?? 'muted'}">${kind.replace('_', ' ')}</span><span class="cut grow" title="${what}">${what}</span>
    <span class="num muted">${who} · ${time.format(t)}</span></p>`;
}

/** Takes no room while this install holds no activity of the team. */
export async function _tsCorpRender(): Promise<void> {
  const answer = await ask(routes.teamEvents, { limit: newestShown });
  const isShown = answer.ok && answer.count > 0;
  drawInto(
    'tsCorpMount',
    isShown ? html`${sectionHead({ title: `Team activity (${answer.count})` })}${answer.events.map(eventLine)}` : html``,
  );
}

/** What an administrator answered stays until it is read: it may come hours later. */
export function _tsJoinApproved(orgName: string, fingerprint?: string): Promise<void> {
  const title = `Approved · paired with ${orgName || 'your org'}`;
  on.showToast({ kind: 'success', title, msg: fingerprint && `Dave Ridu is on. Key ${fingerprint}.`, persistent: true });
  return keyChanged();
}
export function _tsJoinDeclined(reason: string): Promise<void> {
  on.showToast({ kind: 'error', title: 'Not approved', msg: reason, persistent: true });
  return _tsPanelRender();
}

export async function _zvTsCheckJoin(pressed: HTMLButtonElement): Promise<void> {
  Object.assign(pressed, { disabled: true, textContent: 'Checking…' });
  const answer = await ask(routes.checkJoin, {});
  if (answer.ok && answer.joined) return _tsJoinApproved(answer.orgName || answer.orgId, answer.fingerprint);
  if (!answer.ok && (answer as { declined?: boolean }).declined) return _tsJoinDeclined(answer.error);
  if (answer.ok) on.showToast({ kind: 'info', title: 'Still waiting', msg: 'Your administrator has not approved it yet.' });
  else on.showToast({ kind: 'error', title: 'Could not check', msg: answer.error });
  Object.assign(pressed, { disabled: false, textContent: 'Check again' });
}
