/** What stands above the flat list: its tabs, its folders, its order, and the bar of a selection. */
import { call, event, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button, chip, icon, iconButton, type IconKey, openMenu } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { allMailKey, flaggedFolder } from '../../shared/bucket.ts';
import type { InboxMessage } from '../../shared/message.ts';
import type { AccountChoice, FlatTab, ListQuery, SortKey } from '../../shared/routes.ts';
import { sortKeyOf } from '../../shared/sort-key.ts';
import { _zvFlagSvg, _ZV_FLAG_COLORS } from '../actions/flags.ts';
import { _modeAcctCsv } from '../mailboxes/sides.ts';
import { inbox } from '../state.ts';

export type Tab = FlatTab | 'drafts';
const tabs: Record<Tab, string> = { received: 'Received', sent: 'Sent', drafts: 'Drafts', archived: 'Archived', all: 'All' };
const orders: Record<SortKey, string> = { date: 'Date', sender: 'Person', subject: 'Subject', company: 'Company' };
const viewKey = 'zovira_inbox_view';
const folderKey = 'zovira_inbox_folder';

interface FlatChoice {
  tab: Tab;
  folder: string;
  sort: SortKey;
  reverse: boolean;
}
const folder = kept(folderKey) ?? '';
const chosen: FlatChoice = { tab: folder === flaggedFolder ? 'all' : 'received', folder, sort: 'date', reverse: false };
if (kept(viewKey) === 'messages') inbox._inboxView = 'messages';

export const chosenTab = (): Tab => chosen.tab;

/** Chooses what the flat list shows when it is next loaded. */
export function chooseFlat(change: Partial<FlatChoice>): void {
  Object.assign(chosen, change);
  keep(folderKey, chosen.folder);
}

async function choose(change: Partial<FlatChoice>): Promise<void> {
  chooseFlat(change);
  await on._inboxLoadInbox();
}

export const _inboxSetTab = (tab: Tab): Promise<void> => choose({ tab });

/** Pressing the chosen folder again leaves it. What is flagged shows in Flagged also once it is archived or done. */
export function _inboxSetFolder(id: string): Promise<void> {
  const to = id === chosen.folder ? '' : id;
  const tab = to === flaggedFolder ? 'all' : chosen.folder === flaggedFolder ? 'received' : chosen.tab;
  return choose({ folder: to, tab });
}

export function _inboxFolderSel(): string {
  return chosen.folder === flaggedFolder || inbox._inboxFolders.some(({ id }) => id === chosen.folder) ? chosen.folder : '';
}

export const showsDrafts = (): boolean => chosen.tab === 'drafts' && !inbox._inboxSearchQ;

export function flatQuery(): ListQuery {
  const { tab, sort, reverse } = chosen;
  const order = { companyId: allMailKey, acct: _modeAcctCsv(), sort, reverse: reverse ? (1 as const) : undefined };
  if (inbox._inboxSearchQ) return { ...order, q: inbox._inboxSearchQ };
  return {
    ...order,
    tab: tab === 'drafts' ? 'all' : tab,
    folder: _inboxFolderSel(),
    threads: inbox._inboxView === 'threads' ? 1 : undefined,
  };
}

export function _inboxFlatSortKey(message: InboxMessage, key: string): string {
  return sortKeyOf(message, key, (domain) => inbox._inboxDomainCompany[domain]);
}

export function _inboxSortMenu(press: MouseEvent): void {
  const by = Object.entries(orders).map(([key, label]) => ({
    label,
    on: key === chosen.sort,
    run: () => choose({ sort: key as SortKey }),
  }));
  const turn = { label: 'Reverse order', on: chosen.reverse, run: () => choose({ reverse: !chosen.reverse }) };
  openMenu(press.currentTarget as Element, [{ heading: 'Sort by' }, ...by, 'line', turn], 'Sort', 'end');
}

/** Conversations or single messages, in every list. */
export async function _inboxSetView(view: 'threads' | 'messages'): Promise<void> {
  inbox._inboxView = view;
  keep(viewKey, view);
  await (inbox._inboxCurKey ? on._inboxLoadThread(inbox._inboxCurKey) : on._inboxLoadInbox());
}

export function _inboxViewTab(view: 'threads' | 'messages', label: string): Html {
  return chip({ label, on: inbox._inboxView === view, press: call('_inboxSetView', view) });
}

export const viewSwitch = (): Html => html`${_inboxViewTab('threads', 'Threads')}${_inboxViewTab('messages', 'Messages')}`;

function folderChip(id: string, label: string, lead: Html): Html {
  const isOn = _inboxFolderSel() === id;
  const own = { class: isOn ? 'chip on' : 'chip', 'aria-pressed': String(isOn), onclick: call('_inboxSetFolder', id) };
  return html`<button type="button"${attributes(own)}>${lead}${label}</button>`;
}

export const barButton = (label: string, key: IconKey, press: Call): Html => iconButton({ label, icon: key, press });

/** Takes the place of the tabs while rows are picked. */
function selectionBar(isSearch: boolean): Html {
  const back = chosen.tab === 'archived' && !isSearch;
  return html`<div id="${isSearch ? 'inbSrchSelBar' : 'inbFlatSelBar'}" class="inb-selbar" style="display:none" role="toolbar" aria-label="Selected mail">
    <b id="inbFlatSelN" role="status"></b>
    ${button({ label: 'All', small: true, press: call('_zvSelSet', 'data-flatsel', true) })}
    ${button({ label: 'None', small: true, press: call('_zvSelSet', 'data-flatsel', false) })}<span class="grow"></span>
    ${barButton('Mark read', 'mailopen', call('_inboxFlatBulk', 'read', event))}${barButton('Flag', 'flag', call('_inboxFlatBulk', 'flag', event))}
    ${barButton('File under a company', 'building', call('_inboxFlatBulk', 'file', event))}
    ${!back && barButton('Done', 'check', call('_inboxFlatBulk', 'done', event))}
    ${back ? barButton('Back to inbox', 'inbox', call('_inboxFlatBulk', 'back', event)) : barButton('Archive', 'archive', isSearch ? call('_inboxSrchArchiveSel') : call('_inboxFlatBulk', 'archive', event))}
    ${barButton('Delete', 'trash', call('_inboxFlatBulk', 'delete', event))}
  </div>`;
}

const sortButton = (): Html => iconButton({ label: 'Sort', icon: 'sort', small: true, press: call('_inboxSortMenu', event) });

export function searchHeadHtml(total: number, companies: readonly AccountChoice[]): Html {
  const jumps = companies.map(({ id, name }) => chip({ label: name, icon: 'building', press: call('_inboxSearchOpenCompany', id) }));
  return html`<div class="mhead"><b class="grow cut strong" role="status">${counted(total, 'result')} for “${inbox._inboxSearchQ}”</b>${sortButton()}${selectionBar(true)}</div>
    ${jumps.length > 0 && html`<div class="inb-chips">${jumps}</div>`}`;
}

export function flatHeadHtml(): Html {
  const tab = ([key, label]: [string, string]): Html =>
    chip({
      label,
      on: key === chosen.tab,
      press: call('_inboxSetTab', key as Tab),
      ...(key === 'drafts' && inbox._inboxDraftsN && { figure: inbox._inboxDraftsN }),
    });
  const cleared = [...inbox._inboxLastDone, ...inbox._inboxLastCleared];
  const undo =
    cleared.length > 0 &&
    button({
      label: 'Undo',
      icon: 'undo',
      small: true,
      press: call('_inboxUndoClear'),
      more: { title: `Bring back ${counted(cleared.length, 'message')}` },
    });
  return html`<div class="mhead">${Object.entries(tabs).map(tab)}<span class="grow"></span>${!showsDrafts() && sortButton()}${selectionBar(false)}</div>
    ${
      !showsDrafts() &&
      html`<div class="inb-chips">
      ${undo}${viewSwitch()}<span class="vr"></span>${folderChip(flaggedFolder, 'Flagged', _zvFlagSvg(_ZV_FLAG_COLORS[0], 12))}
      ${inbox._inboxFolders.map(({ id, name }) => folderChip(id, name, icon('folder', 's')))}
    </div>`
    }`;
}
