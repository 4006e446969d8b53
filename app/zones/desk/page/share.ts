// Two dialogs of one zone: passing it on, and how its readers use it.
import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call, checked, element, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, checkbox, empty, field, openDialog, row, sectionHead, toggle, type DialogOptions } from '#core/page/kit.ts';
import { _zvAskP, showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { _roomPreviewUrl } from '#zones/hub/shared/addresses.ts';
import { resetLinks, zoneList } from '#zones/hub/shared/zone.ts';
import { colleagues, plainAddress, switchReminders, type Colleague } from '#zones/mails/shared/digest.ts';
import { shareZone, unshareZone, zoneUsage, type Reader, type Usage } from '../shared/routes.ts';
import { boxOf, dayText, pressing, sayDone, sayFailed, tiles } from './drawing.ts';

/** An address that was typed, or copied with its name as mail programs write it. */
const addressFrom = (typed = ''): string => plainAddress(typedAddress(typed));
const flipWords = { a: 'Share inside zovira instead', b: 'Back to sending the link' };

/** Takes the place of the dialog of the same id, if that is open. */
function showAnew(options: DialogOptions & { id: string }): void {
  const earlier = document.querySelector<HTMLDialogElement>(`dialog#${options.id}`);
  earlier?.close();
  earlier?.replaceChildren(...earlier.querySelectorAll('#toasts'));
  openDialog(options);
}

function linkPane(id: string, { url, linkName, readers, passwordSet }: Usage): Html {
  const copy = (link: string): Html => button({ label: 'Copy', icon: 'copy', small: true, press: call('_roomCopyLink', link) });
  const name = button({ label: linkName ? 'Rename' : 'Name it', small: true, press: call('_roomLinkName', id, linkName) });
  return html`${field({ label: 'The link', value: url, end: html`${name}${copy(url)}`, more: { readonly: true }, hint: passwordSet ? 'It asks for the password; send that separately.' : 'Anybody with this link can open the page.' })}
    ${readers.length > 0 && sectionHead({ title: 'Personal links', count: readers.length })}
    ${readers.map(({ name, email, link }) => row({ mark: avatar({ name }), title: name, detail: email, actions: copy(link) }))}`;
}

function teamPane(id: string, { shares, title }: Usage, known: Colleague[]): Html {
  const offered = known.filter(({ email, org }) => org && !shares.some(({ toEmail }) => toEmail === email));
  const stop = (shareId: string, toEmail: string): Html =>
    button({ label: 'Stop sharing', small: true, press: call('_saZoneUnshare', shareId, id, toEmail, title, 'modal') });
  return html`<p class="hint">They get it in their own zovira, with live activity and the Usage view. Editing and publishing stay with you.</p>
    <div class="zone-teammates">${offered.map(({ name, email }) => checkbox({ label: name, value: email, name: 'teammate', more: { title: email } }))}</div>
    ${field({ label: 'Their email', type: 'email', more: { id: 'rsTeamEmail', placeholder: 'The one their zovira signs in with', onkeydown: call('_roomShareKey', event) } })}
    <div class="zone-bar-plain">${checkbox({ label: 'Also email them', more: { id: 'rsNotify' } })}<span class="grow"></span>
      ${button({ label: 'Share', kind: 'primary', press: call('_roomShareTeam', id, element), more: { id: 'rsShare' } })}</div>
    ${shares.length > 0 && sectionHead({ title: 'Shared with', count: shares.length })}
    ${shares.map((share) => row({ mark: avatar({ name: share.toEmail }), title: share.toEmail, detail: phrase('Since ', dayText(share.createdAt)), actions: stop(share.id, share.toEmail) }))}`;
}

export async function _roomShare(id: string): Promise<void> {
  const [usage, known] = await Promise.all([ask(zoneUsage, { id }), ask(colleagues, {})]);
  if (!usage.ok) return sayFailed('Could not share', usage);
  const body = html`<div id="rsPaneA">${linkPane(id, usage)}</div><div id="rsPaneB" hidden>${teamPane(id, usage, known.ok ? known.people : [])}</div>`;
  const flip = button({ label: flipWords.a, press: call('_roomShareTab', ''), more: { id: 'rsTabB' } });
  showAnew({
    id: 'roomShareModal',
    title: `Share ${usage.title}`,
    width: 520,
    body,
    actions: [flip, html`<span class="grow"></span>`, button({ label: 'Close', kind: 'line', press: call('_dialogClose', element) })],
  });
}

/** Shows pane `a` or `b`; anything else shows the one that is hidden. */
export function _roomShareTab(wanted: string): void {
  const [a, b] = [document.getElementById('rsPaneA'), document.getElementById('rsPaneB')];
  if (!a || !b) return;
  const pane = wanted === 'a' || wanted === 'b' ? wanted : a.hidden ? 'a' : 'b';
  [a.hidden, b.hidden] = [pane !== 'a', pane !== 'b'];
  document.getElementById('rsTabB')?.replaceChildren(flipWords[pane]);
}

export function _roomShareKey(press: KeyboardEvent): void {
  if (press.key !== 'Enter') return;
  press.preventDefault();
  document.getElementById('rsShare')?.click();
}

export async function _roomLinkName(id: string, linkName: string): Promise<void> {
  if (await on._linkNameAsk('zone', id, linkName)) await _roomShare(id);
}

export async function _roomCopyLink(link: string): Promise<void> {
  if (await copyText(link)) sayDone('Link copied');
  else sayFailed('Could not copy', { error: 'The clipboard did not take the link.' });
}

/** Copies the address that a button bears in `data-url`. */
export const _saRoomCopy = ({ dataset }: HTMLElement): Promise<void> => _roomCopyLink(dataset['url'] ?? '');

/** Opens one of the user's pages with their key, so that the look counts as no visit. A link that calls it bears the address that others are sent. */
export async function _roomLookAt(url: string, press?: Event): Promise<void> {
  press?.preventDefault();
  const answer = await ask(zoneList, {});
  const own = answer.ok ? answer.rooms.find((room) => room.url === url || room.tokenUrl === url) : undefined;
  window.open(_roomPreviewUrl(url, own?.previewKey), '_blank', 'noopener');
}

export async function _roomShareTeam(id: string, pressed: HTMLButtonElement): Promise<void> {
  const ticked = [...document.querySelectorAll<HTMLInputElement>('#rsPaneB [name=teammate]:checked')].map(({ value }) => value);
  const addresses = [...new Set([...ticked, addressFrom(boxOf('rsTeamEmail')?.value)])].filter(Boolean);
  if (!addresses.length) return sayFailed('Pick a teammate', { error: 'Tick someone on your team or type their zovira sign-in email.' });
  const notify = document.querySelector('#rsNotify:checked') !== null;
  const failures: string[] = [];
  let mailError = '';
  await pressing(pressed, '', async () => {
    for (const toEmail of addresses) {
      const answer = await ask(shareZone, { id, toEmail, notify });
      if (!answer.ok) failures.push(`${toEmail}: ${answer.error || 'share failed'}`);
      else {
        mailError ||= answer.mailError ?? '';
        on._zvE2eWaitingToast(answer.waiting);
      }
    }
  });
  const shared = addresses.length - failures.length;
  const mailed = mailError ? `, but an email did not go: ${mailError}` : notify ? ', and they got an email.' : '.';
  if (shared) sayDone('Zone shared', `${counted(shared, 'teammate')} — it lands under their Shares → Zones${mailed}`);
  if (failures.length) sayFailed('Could not share', { error: failures.slice(0, 3).join(' · ') });
  else pressed.closest('dialog')?.close();
}

export async function _roomShareLegacy(id: string): Promise<void> {
  const hint = 'They get it in THEIR Shares - Zones with live activity and the Usage view. Editing and publishing stay with you.';
  const typed = (
    await _zvAskP('Share this zone with a teammate (the email their zovira signs in with).', '', { hint, required: true })
  )?.trim();
  if (!typed) return;
  const toEmail = addressFrom(typed);
  if (!toEmail) return void on.showToast({ kind: 'error', title: 'That does not look like an email' });
  const answer = await ask(shareZone, { id, toEmail });
  if (!answer.ok) return sayFailed('Could not share the zone', answer, 'share failed');
  sayDone('Zone shared', `${toEmail} gets it in their share inbox - it lands under Shares - Zones once accepted.`);
  on._zvE2eWaitingToast(answer.waiting);
}

/** `after` says where the call came from; a record's page follows the change by itself. */
export async function _saZoneUnshare(shareId: string, id: string, toEmail: string, title: string, after = ''): Promise<void> {
  const effect =
    'Their zovira drops the zone and their activity pulls stop. The zone, its page and its buyers are untouched; you can share it again any time.';
  if (!(await showConfirm(`Stop sharing “${title || 'this zone'}” with ${toEmail}?`, [effect], 'Stop sharing'))) return;
  const answer = await ask(unshareZone, { shareId, id, toEmail });
  if (!answer.ok) return sayFailed('Stop sharing', answer, 'could not stop the share');
  const msg = answer.revoked
    ? 'Their copy goes on their next pull; their activity reads are refused from now.'
    : `Saved here, but the function did not take the grant back — ${answer.error?.replace(/\.$/, '') || 'try again in a moment'}.`;
  on.showToast({ kind: answer.revoked ? 'success' : 'warning', title: `Stopped sharing with ${toEmail}`, msg });
  if (after === 'record') return;
  if (after === 'modal') return _roomShare(id).then(() => _roomShareTab('b'));
  await on.loadSharedOrg(on._sharedLastRecip);
}

function readerRow(
  { ref, name, visits, minutes, sections, lastAt, invitedAt, reminders, noMail, takenAt }: Reader,
  id: string,
  canReset: boolean,
): Html {
  const came = [counted(visits, 'visit'), minutes > 0 && `${minutes} min`, sections.slice(0, 3).join(', ')];
  const waits = ['Not opened yet', phrase('invited ', dayText(invitedAt)), reminders > 0 && counted(reminders, 'reminder'), noMail];
  const reset =
    canReset &&
    takenAt &&
    button({
      label: 'Re-arm',
      small: true,
      press: call('_roomLinkReset', id, [ref], element),
      more: { title: `Their link was first used ${dayText(takenAt, true)}` },
    });
  return row({
    mark: avatar({ name }),
    title: name,
    detail: (lastAt ? came : waits).filter(Boolean).join(' · '),
    figure: dayText(lastAt, true),
    actions: html`${reset}`,
  });
}

export async function _roomUsageOpen(id: string): Promise<void> {
  const usage = await ask(zoneUsage, { id });
  if (!usage.ok) return sayFailed('Usage', usage);
  const { title, readers, others, mine, live, remindersOff } = usage;
  const canReset = mine && live && readers.length > 0;
  const { customers = [], ownSide = [] } = Object.groupBy(readers, (reader) => (reader.ownSide ? 'ownSide' : 'customers'));
  const opened = customers.filter(({ lastAt }) => lastAt).length;
  const nobody = mine ? 'Nobody has a personal link to this zone.' : 'Nobody has come by a personal link yet.';
  const numbers = tiles([
    { label: 'Visits', value: [...customers, ...others].reduce((total, { visits }) => total + visits, 0) },
    { label: 'Opened their link', value: mine ? `${opened} of ${customers.length}` : opened },
    { label: 'Minutes read', value: customers.reduce((total, { minutes }) => total + minutes, 0) },
  ]);
  const body = html`${numbers}${customers.length ? customers.map((reader) => readerRow(reader, id, canReset)) : empty({ text: nobody })}
    ${others.length > 0 && sectionHead({ title: 'Other visitors' })}
    ${others.map(({ name, visits, lastAt }) => row({ mark: avatar({ name }), title: name, detail: counted(visits, 'visit'), figure: dayText(lastAt, true) }))}
    ${ownSide.length > 0 && sectionHead({ title: 'Your side, not counted', count: ownSide.length })}${ownSide.map((reader) => readerRow(reader, id, canReset))}
    ${on._zvZoneCampUsage(usage)}
    ${mine && toggle({ label: 'Remind those who never open it, twice at most', checked: !remindersOff, change: call('_roomReminders', id, checked, element) })}`;
  const actions = html`${canReset && button({ label: 'Re-arm all links', press: call('_roomLinkReset', id, null, element) })}<span class="grow"></span>
    ${button({ label: 'Close', kind: 'line', press: call('_dialogClose', element) })}`;
  showAnew({ id: 'roomUsageModal', title: `Usage of ${title}`, width: 600, body, actions });
}

export async function _roomReminders(id: string, isOn: boolean, tick: HTMLInputElement): Promise<void> {
  const answer = await ask(switchReminders, { id, off: !isOn });
  if (answer.ok) return;
  tick.checked = !isOn;
  sayFailed('Could not save', answer);
}

export async function _roomLinkReset(id: string, refs: string[] | null | undefined, pressed: HTMLButtonElement): Promise<void> {
  const answer = await pressing(pressed, '', () => ask(resetLinks, { id, ...(refs && { refs }) }));
  if (!answer.ok) return sayFailed('Could not re-arm', answer, 'reset failed');
  sayDone('Links re-armed', `${counted(answer.reset, 'personal link')} — the next browser to open each one gets in without the password.`);
  await _roomUsageOpen(id);
}
