/** The signal of new mail: the server names what came, each window lights its logo, and one of them sounds. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import { shownPanel } from '#core/page/panels.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import type { Config } from '#core/shared/config.ts';
import { counted } from '#core/shared/counted.ts';
import type { Side } from '#mail/mailbox/shared/mailbox-side.ts';
import { syncRoute, type SyncAnswer } from '#mail/mailbox/shared/sync.ts';
import type { NewMail } from '../../shared/routes.ts';
import { _zvCfgEnsure } from '../config.ts';
import { chooseFlat } from '../lists/flat-head.ts';
import { inbox } from '../state.ts';

const fetchEveryMs = 2 * 60_000;
const shownSide = (): Side => (on._zvUiMode() === 'life' ? 'life' : 'work');

/** Works the signal out for the side that shows, and repaints the logos and the pill beside the footer's. */
export function paintNewMail(): void {
  inbox._mailCount = inbox._mailSideCounts[shownSide()];
  inbox._mailNew = inbox._mailCount > 0;
  document.getElementById('footerMailPill')?.remove();
  const pill = html`<button id="footerMailPill" type="button" class="btn small" onclick="${call('_inboxNewMailClick')}">${icon('mail', 's')}${counted(inbox._mailCount, 'new email')}</button>`;
  if (inbox._mailNew) document.getElementById('footerHome')?.insertAdjacentHTML('afterend', pill.text);
  on._footerLogoSignal();
  on._heroLogoSignal();
}

function takeSeen(side: Side): void {
  inbox._mailSideCounts[side] = 0;
  inbox._mailSideIds[side] = [];
  paintNewMail();
}

/** What is seen in one window is new in no other. */
const windows = new BroadcastChannel('zovira-mail-seen');
windows.onmessage = ({ data }: MessageEvent<Side>) => takeSeen(data);

/** The other side's mail is not seen yet, and stays counted. */
export function clearNewMail(): void {
  takeSeen(shownSide());
  windows.postMessage(shownSide());
}

/** Whoever turns to another window has seen what came into the inbox that was before them. */
addEventListener('blur', () => {
  if (shownPanel() === 'inbox') clearNewMail();
});

/** Every window hears of a mail; the first to claim it sounds, and holds its claim until the others have heard. */
function soundOnce(id: string): Promise<void> {
  return navigator.locks.request(`zovira-new-mail-${id}`, { ifAvailable: true }, async (claim) => {
    if (!claim) return;
    await _zvCfgEnsure();
    on._playNotifySound();
    await new Promise((done) => setTimeout(done, 60_000));
  });
}

/** An inbox that is on screen follows the mail by itself, like any page whose records change. */
export function takeNewMail(mails: readonly NewMail[]): void {
  const before = inbox._mailCount;
  for (const side of ['work', 'life'] as const) {
    if (shownPanel() === 'inbox' && side === shownSide()) continue;
    const ids = mails.flatMap((mail) => (!mail.side || mail.side === side ? mail.id : []));
    inbox._mailSideIds[side] = [...ids, ...inbox._mailSideIds[side]];
    inbox._mailSideCounts[side] += ids.length;
  }
  paintNewMail();
  if (inbox._mailCount > before) void soundOnce(mails[0]?.id ?? '');
}

export async function _inboxNewMailClick(): Promise<void> {
  const [newest] = inbox._mailSideIds[shownSide()];
  const count = inbox._mailCount;
  // The list may have been left on what was sent, or on a folder.
  chooseFlat({ tab: 'received', folder: '', sort: 'date', reverse: false });
  await (newest ? on._inboxShowMessage(newest) : on.goPanel('inbox'));
  if (count > 1)
    showToast({ kind: 'info', title: `${count} new emails`, msg: 'The newest is open; the others are at the top of your inbox.' });
}

/** What a sync brought is no news for long. */
const reportMs = 15_000;
let fading: ReturnType<typeof setTimeout> | undefined;

function sayOfSync(text: string, tone = ''): void {
  clearTimeout(fading);
  const line = document.getElementById('inboxSyncMsg');
  if (line) Object.assign(line, { textContent: text, title: text, className: `cut sm ${tone || 'muted'}` });
}

const toMailSettings = call('_handleCmdNavigation', { page: 'config', tab: 'integrations', sub: 'email' });

/** Why no mail comes, such as a password that was changed, stands in the inbox of every window until it is mended. */
export function sayTrouble({ mailTrouble = {} }: Config): void {
  const settings = html`<button type="button" class="text-link" onclick="${toMailSettings}">Mail settings</button>`;
  const trouble = Object.entries(mailTrouble).map(([account, reason]) => html`<p class="late">${account}: ${reason} ${settings}</p>`);
  const place = document.getElementById('inbTrouble');
  if (place && (trouble.length || !place.hidden)) {
    rewrite(place, html`${trouble}`);
    place.hidden = !trouble.length;
    on._inboxFitHeight();
  }
  keepRefused(Object.keys(mailTrouble));
}

/** The mailboxes of which a notice told that they let the app in no more. */
const toldRefused = new Set<string>();
const refusedId = (account: string): string => `mailRefused-${account}`;

/** Takes back the notice of each mailbox that can be read again. */
function keepRefused(refused: readonly string[]): void {
  for (const account of toldRefused) if (!refused.includes(account) && toldRefused.delete(account)) dismissToast(refusedId(account));
}

/** Whoever isn't in the inbox would only see that nobody writes. */
function tellRefused(refused: readonly string[] = []): void {
  keepRefused(refused);
  // The settings tell when it is mended.
  if (refused.length) void _zvCfgEnsure();
  for (const account of refused) {
    if (toldRefused.has(account)) continue;
    toldRefused.add(account);
    const title = `The mail of ${account} can’t be read`;
    const msg = 'That won’t mend itself. The settings say why, and what helps.';
    showToast({
      id: refusedId(account),
      kind: 'error',
      title,
      msg,
      persistent: true,
      actionLabel: 'Mail settings',
      onclickJs: toMailSettings,
    });
  }
}

export async function fetchMail(): Promise<void> {
  const answer: Partial<SyncAnswer> = await ask(syncRoute, {});
  // One that was running already answers whoever began it.
  if (answer.inbox && !answer.busy) tellRefused(answer.refused);
}

/** One window asks for all; when it closes, the next takes its place. What comes, and what fails, the server announces. */
export function fetchInBackground(): void {
  void navigator.locks.request('zovira-mail-fetch', () => new Promise(() => setInterval(() => void fetchMail(), fetchEveryMs)));
}

function syncReport({ added, filled, skipped, error }: Partial<SyncAnswer>): string {
  const parts = [`+${added ?? 0} new`, filled && `${filled} updated`, skipped && `${skipped} skipped (not a contact)`];
  return parts.filter(Boolean).join(', ') + (error ? ` (${error})` : '');
}

export async function _inboxSync(): Promise<void> {
  sayOfSync('Syncing…');
  const answer = await ask(syncRoute, {});
  if (answer.ok) sayOfSync(syncReport(answer), answer.error && 'late');
  else sayOfSync(answer.error || 'Sync failed.', 'late');
  fading = setTimeout(sayOfSync, reportMs, '');
  if (answer.ok) await on.loadInboxPage();
}
