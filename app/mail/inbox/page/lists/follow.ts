/** What the inbox follows: the server's events, the mode, the footer's logo, and what the reader opens. */
import { on, wrap } from '#core/page/handlers.ts';
import type { Config } from '#core/shared/config.ts';
import { listedAccounts } from '#mail/mailbox/shared/mailbox-side.ts';
import { hearWrites } from '../actions/read.ts';
import { readConfigAgain } from '../config.ts';
import { afterFrame } from '../conversation/places.ts';
import { followGoogle } from '../mailboxes/calendars.ts';
import { _extraInboxPaint } from '../mailboxes/linked.ts';
import { clearNewMail, fetchInBackground, paintNewMail, sayTrouble, takeNewMail } from '../mailboxes/new-mail.ts';
import { followConversation } from '../reader/open.ts';
import { inbox } from '../state.ts';
import { closeReader } from './frame.ts';
import { _inboxRowSelPaint } from './selection.ts';
import { _zvSwipeInstall } from './swipe.ts';
import { paintThreads } from './threads.ts';

/** The settings that decide what the lists hold, as text to compare. */
function listSettings(config: Config | null): string {
  const { starredCompanies = [], inboxFolders = [], inboxGroups = [], domainLabels = {}, modeAccounts = {} } = config ?? {};
  return JSON.stringify([starredCompanies, inboxFolders, inboxGroups, domainLabels, modeAccounts, listedAccounts(config ?? {})]);
}

async function followConfig(): Promise<void> {
  const before = listSettings(inbox._zvCfgCache);
  const config = await readConfigAgain();
  const { trustedSenders = [], extraInboxes = [] } = config;
  Object.assign(inbox, { _trustedSenders: trustedSenders, _extraInboxes: extraInboxes });
  sayTrouble(config);
  // A folder, a star or a mailbox's side may have been changed in another window.
  if (listSettings(config) !== before) _zvMailChanged();
}

const reloadMs = 500;
let reloading: ReturnType<typeof setTimeout> | undefined;

/** Mail was sent or handed over, or is listed otherwise: the lists on screen are read again, once for several changes; others when they are next shown. */
export function _zvMailChanged(): void {
  inbox._zvInboxStale = true;
  if (on._activePanel !== 'inbox') return;
  clearTimeout(reloading);
  reloading = setTimeout(() => void on.loadInboxPage().then(followConversation), reloadMs);
}

wrap('onEvent', 'inbox', (before) => (event) => {
  if (event.type === 'data') hearWrites(event.tables, event.by);
  if (event.type === 'mail_changed') _zvMailChanged();
  if (event.type === 'mail_new') {
    takeNewMail(event.mails);
    // The lists wait while the user writes an answer, who should see at once what came in that conversation.
    void followConversation();
  } else if (event.type === 'config_changed') {
    if (inbox._zvCfgCache) void followConfig();
    // The settings on screen tell which of them can’t be read.
    void _extraInboxPaint();
    void followGoogle();
  } else if (event.type === 'data' && event.tables['email_send']) inbox._inboxDraftsN = null;
  before(event);
});

wrap('_zvModeApply', 'inbox', (before) => (mode) => {
  // What is open is mail of the side that the user leaves.
  closeReader();
  before(mode);
  if (on._activePanel === 'inbox') clearNewMail();
  else paintNewMail();
});

wrap('_inboxFooterMailClick', 'inbox', (before) => () => {
  // While shares wait, the click is theirs.
  if (!on._zvLogoToShare.waiting()) clearNewMail();
  before();
});

document.addEventListener('inbox-opened', () => {
  paintThreads();
  // A press has marked the row of the flat list already.
  afterFrame(_inboxRowSelPaint);
});
_zvSwipeInstall();
fetchInBackground();
void followGoogle();
