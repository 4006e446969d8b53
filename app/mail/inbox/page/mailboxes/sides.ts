/** Which mailboxes the inbox lists. There is no picker: each mailbox is on a side, and the mode chooses the side. */
import { ask } from '#core/page/ask.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { chip, icon } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { Config } from '#core/shared/config.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { presync } from '#mail/mailbox/shared/account-query.ts';
import { accountsListedOn, connectedMailboxes, listedOn, listedAccounts, type Side } from '#mail/mailbox/shared/mailbox-side.ts';
import { below, openPopover, refillPopover } from '../actions/popover.ts';
import { inbox } from '../state.ts';

export function _modeAcctMap(): Record<string, string> {
  return inbox._zvCfgCache?.modeAccounts ?? {};
}

/** Empty for a mailbox on both sides. */
export function _modeAcctTag(email: string): Side | '' {
  return listedOn(email, _modeAcctMap());
}

function config(): Config {
  const known = inbox._zvCfgCache ?? {};
  return inbox._extraInboxes ? { ...known, extraInboxes: inbox._extraInboxes } : known;
}

export function _modeAcctList(): string[] {
  return listedAccounts(config());
}

export function _inboxHasAccount(): boolean {
  return connectedMailboxes(config()).length > 0;
}

/** A mailbox that is connected, where the current mode lists none. */
export function hiddenMailbox(): string | undefined {
  const all = connectedMailboxes(config());
  return all.some((email) => ['', on._zvUiMode()].includes(_modeAcctTag(email))) ? undefined : all[0];
}

/** The filter of the current mode. */
export function _modeAcctCsv(): string {
  return accountsListedOn(on._zvUiMode(), config());
}

export async function _modeAcctSet(email: string, tag: Side | 'both'): Promise<void> {
  // Another window may have chosen the side of another mailbox since.
  const stored = await ask(readConfig, {});
  const modeAccounts = { ...('error' in stored ? {} : stored.modeAccounts), [email.toLowerCase()]: tag };
  const answer = 'error' in stored ? { ok: false as const, error: String(stored.error) } : await ask(writeConfig, { modeAccounts });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'The side was not saved', msg: answer.error });
  if (inbox._zvCfgCache) inbox._zvCfgCache.modeAccounts = modeAccounts;
  _modeAcctPopup(null, true);
  await on.loadInboxPage();
}

export function _modeAcctPopup(press: MouseEvent | null, inPlace = false): void {
  const line = (email: string, at: number): Html => {
    const side = _modeAcctTag(email) || 'both';
    const choice = (tag: Side | 'both', label: string): Html =>
      chip({ label, on: tag === side, press: call('_modeAcctSet', email, tag), more: { id: `zvModeAcct${at}_${tag}` } });
    const name = email === presync ? 'Imported mail' : email;
    return html`<div class="row" role="group" aria-label="${name}"><span class="cut grow">${name}</span>${choice('work', 'Quorvel.')}${choice('life', 'zovira')}${choice('both', 'Both')}</div>`;
  };
  const content = html`<h3>Which side each inbox is on</h3>${_modeAcctList().map(line)}`;
  if (inPlace) refillPopover('zvModeAcctPop', content);
  else openPopover('zvModeAcctPop', (press?.currentTarget as Element | null) ?? below(press, 300, 100), 'Inbox filter', content);
}

const filterTip =
  'Assign each inbox to Quorvel., zovira, or Both — this is the wall between the two sides. Accounts classify themselves (work domain → Quorvel., personal mail → zovira, imported → Quorvel.); use this to override.';

export function _inboxAcctPicker(): Html {
  // No stored pick may narrow the list unseen.
  inbox._inboxAcct = '';
  return html`<button type="button" class="btn" title="${filterTip}" onclick="${call('_modeAcctPopup', event)}">Inbox filter${icon('down', 's')}</button>`;
}
