import { on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import { showToast } from '#core/page/toast.ts';
import type { ComposeMode, ComposeOptions } from '#mail/composer/shared/compose.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';
import { randomText } from '../bus.ts';
import { _zvPopWindow } from '../pop-window.ts';

const keyStart = 'zovira_popreply_';
const oneHour = 60 * 60_000;
const composerAddress = '/?zvwin=inbox&zvrole=composer&zvcompose=1';

/** The thread and the recipients that travel to the composer's window; what was typed stays. */
interface Reply {
  hash: string;
  mode: ComposeMode;
  to: string;
  companyId: string;
  title: string;
  msgs: InboxMessage[];
  ids: string[];
  meEmails: string[];
  peopleInfo: object;
  domainCompany: object;
  domainCompanyId: object;
  acct: string;
  at: number;
}

function replyOf(hash: string, mode: ComposeMode, to: string): Reply {
  const { title = '', msgs = [], ids = [] } = on._inboxThreadData[hash] ?? {};
  return {
    hash,
    mode: mode || 'reply',
    to,
    companyId: on._inboxOpenAccount(),
    title,
    msgs,
    ids,
    meEmails: on._inboxMeEmails,
    peopleInfo: on._zvPeopleInfo,
    domainCompany: on._inboxDomainCompany,
    domainCompanyId: on._inboxDomainCompanyId,
    acct: on._inboxAcct,
    at: Date.now(),
  };
}

function read(key: string): Reply | undefined {
  try {
    return JSON.parse(kept(key) ?? '') as Reply;
  } catch {
    return undefined;
  }
}

/** A window that never opened leaves its thread behind; nobody needs it after an hour. */
function sweep(except: string): void {
  for (const key of Object.keys(localStorage)) {
    if (!key.startsWith(keyStart) || key === except) continue;
    const at = read(key)?.at;
    if (!at || Date.now() - at > oneHour) localStorage.removeItem(key);
  }
}

/** Opens a reply in a window of its own; false when it must be written here. */
export function _zvComposeReplyPopOut(hash: string, mode: ComposeMode = 'reply', to = ''): boolean {
  const token = `r${Date.now().toString(36)}${randomText(5)}`;
  const key = keyStart + token;
  keep(key, JSON.stringify(replyOf(hash, mode, to)));
  if (!kept(key)) return false;
  sweep(key);
  if (_zvPopWindow(`${composerAddress}&zvreply=${token}`, `zvComposeWindow_${token}`, 'The reply')) return true;
  localStorage.removeItem(key);
  return false;
}

/** Opens another composer with the recipients of the one that is open here. */
export function _zvComposePopOut(_button?: Element): void {
  const to = document.querySelector<HTMLInputElement>('#inbCmpTo2')?.value.trim() ?? '';
  const typed = document.getElementById('inbCmpBody2')?.textContent.trim();
  const address = to ? `${composerAddress}&zvto=${encodeURIComponent(to)}` : composerAddress;
  if (!_zvPopWindow(address, 'zvComposeWindow', 'The composer')) return;
  const title = 'Composer opened in its own window';
  const left = 'Only the recipients came across — what you had already typed is still in this draft, untouched.';
  if (typed) showToast({ kind: 'warning', title, msg: left });
  else showToast({ kind: 'success', title, msg: to && 'Recipients came with it.' });
}

/** What the composer of a window of its own begins with. */
export function composerOptions({ to, reply: token }: { to: string; reply: string }): ComposeOptions {
  const reply = token ? read(keyStart + token) : undefined;
  const fresh = `__compose__${Date.now().toString(36)}`;
  if (!reply) return { mode: 'new', hash: fresh, to, title: '', companyId: '', kind: 'oneoff', source: 'popout' };
  const { hash, mode, title, msgs, companyId } = reply;
  const inbox = {
    _inboxMeEmails: reply.meEmails,
    _zvPeopleInfo: reply.peopleInfo,
    _inboxDomainCompany: reply.domainCompany,
    _inboxDomainCompanyId: reply.domainCompanyId,
    _inboxAcct: reply.acct,
  };
  for (const [name, value] of Object.entries(inbox)) Reflect.set(window, name, value);
  return { mode, hash, to: reply.to, title, msgs, companyId, kind: 'reply', source: 'popout' };
}
