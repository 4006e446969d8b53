/** What the right button offers on a row of mail. */
import { addToContextMenu, type ContextItem } from '#core/page/context-menu.ts';
import { on } from '#core/page/handlers.ts';
import type { MenuItem } from '#core/page/kit.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { partyAddress } from '../../shared/sort-key.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { _inboxMsgThreadHash, _inboxThreadData, threadIds } from '../conversation/context.ts';
import { labelOf } from '../lists/loaded.ts';
import { _inboxCtxIds, idsIn } from '../lists/selection.ts';
import { _inboxThrCtxIds } from '../lists/threads.ts';
import { inbox } from '../state.ts';
import { _inboxFileIds, _zvCtxNewAccount } from './filing.ts';
import { _inboxFlagPickBulk } from './flags.ts';
import { _zvLeadFromMail, leadPersonOf } from './lead-from-mail.ts';
import { _inboxArchiveIds, _inboxDoneIds, _zvCtxArchive, _zvCtxDone, deleteAndRefresh, spamAndRefresh } from './mailbox.ts';
import { _inboxMarkMsgs, heldCopies, lastReceived, newAgain } from './read.ts';
import { _inboxRenameLabel } from './rename.ts';
import {
  _zvCtxContactOf,
  _zvCtxConvertCompany,
  _zvCtxFolderPick,
  _zvCtxGroupFromMsg,
  _zvCtxMute,
  _zvCtxReply,
  _zvRowDraft,
  notePressed,
  snoozeRows,
} from './row-acts.ts';

const naps: Record<string, number> = { 'In 3 days': 3, 'In 1 week': 7, 'In 2 weeks': 14, 'In a month': 30 };

function itemsFor({ row, head, own, ids }: PressedMail): ContextItem[] {
  const { left, bottom } = row.getBoundingClientRect();
  const at = new MouseEvent('click', { clientX: left + 24, clientY: bottom - 8 });
  const isThread = !row.dataset['rowid'];
  const copies = heldCopies(ids);
  const hasUnread = copies.some(({ unread }) => unread);
  // Nobody reads their own mail anew, or reports it.
  const hasReceived = copies.some(({ dir }) => dir === 'in');
  const read = hasUnread ? { label: 'Mark read', icon: 'mailopen' as const } : { label: 'Mark unread', icon: 'mail' as const };
  const domain = domainOf(partyAddress(head));
  const label = labelOf(domain);
  const { id } = head;
  // Also where the user has written since.
  const heard = lastReceived(own);
  const isPartner = inbox._inboxBuckets.some(({ companyId, etype }) => companyId === head.companyId && etype === 'partner');
  const person = leadPersonOf(head);
  const done = (): unknown => (isThread ? _inboxDoneIds(ids.join(','), !head.done) : _zvCtxDone(id, !head.done));
  const archive = (): unknown => (isThread ? _inboxArchiveIds(ids, !head.archived) : _zvCtxArchive(id, !head.archived));
  const received = copies.filter(({ dir }) => dir === 'in').map((copy) => copy.id);
  const snoozed = ids.length > own.length ? newAgain([...new Set(received)]) : [id];
  const nap = ([words, days]: [string, number]): MenuItem => ({ label: words, icon: 'clock', run: () => snoozeRows(snoozed, days) });
  const asks: ContextItem[] = [
    { group: 10, label: 'Draft reply', icon: 'sparkle', run: () => _zvRowDraft(id) },
    { group: 30, order: 3, label: 'Snooze…', icon: 'clock', items: Object.entries(naps).map(nap) },
  ];
  const sender: MenuItem[] = [
    { label: 'Contacts…', icon: 'user', run: () => _zvCtxContactOf(id) },
    { label: 'A new account…', icon: 'building', run: () => _zvCtxNewAccount(id, own) },
    ...(person ? [{ label: 'A list…', icon: 'addlist' as const, run: () => on._inboxToList(person) }] : []),
    { label: 'A sequence…', icon: 'steps', run: () => on._inboxEnrollThread(_inboxMsgThreadHash(head), row) },
  ];
  return [
    { group: 10, label: 'Reply', icon: 'reply', run: () => _zvCtxReply(id, 'reply') },
    ...(head.dir === 'in' ? asks : []),
    ...(hasReceived ? [{ group: 10, order: 1, ...read, run: () => _inboxMarkMsgs(hasUnread ? ids : newAgain(ids), !hasUnread) }] : []),
    { group: 10, order: 1, label: 'Flag…', icon: 'flag', run: () => _inboxFlagPickBulk(at, ids) },
    ...(head.companyId
      ? [{ group: 15, label: 'Open the account', icon: 'building' as const, run: () => on._inboxGoAccount(head.companyId ?? '') }]
      : []),
    ...(person ? [{ group: 15, label: `Open ${person.name}`, icon: 'contact' as const, run: () => on._inboxGoContact(person.email) }] : []),
    { group: 20, label: 'File under company…', icon: 'building', run: () => _inboxFileIds(at, ids) },
    ...(person
      ? [{ group: 20, order: 1, label: `Add ${person.name} as a lead`, icon: 'user' as const, run: () => _zvLeadFromMail({ msgId: id }) }]
      : []),
    { group: 20, order: 2, label: 'Add sender to…', icon: 'link', items: sender },
    { group: 20, order: 3, label: 'Move to folder…', icon: 'folder', run: () => _zvCtxFolderPick(at, heard?.id ?? id) },
    { group: 20, order: 3, label: 'Put company in a group…', icon: 'layers', run: () => _zvCtxGroupFromMsg(at, id) },
    {
      group: 20,
      order: 4,
      label: 'Make company a partner…',
      icon: 'handshake',
      disabled: !head.companyId || isPartner,
      run: () => _zvCtxConvertCompany(id),
    },
    { group: 20, order: 4, label: 'Rename label…', icon: 'pencil', disabled: !label, run: () => _inboxRenameLabel(domain, label) },
    ...(head.dir === 'in' ? [{ group: 20, order: 5, label: 'Q&A table…', icon: 'table' as const, run: () => on._zvCtxQa(id) }] : []),
    { group: 30, label: head.done ? 'Not done' : 'Done', icon: 'check', run: done },
    { group: 30, label: head.archived ? 'Unarchive' : 'Archive', icon: 'archive', run: archive },
    ...(heard ? [{ group: 90, label: 'Mute sender', icon: 'eyeoff' as const, run: () => _zvCtxMute(heard.id) }] : []),
    ...(hasReceived
      ? [{ group: 90, order: 1, label: 'Report as spam', icon: 'ban' as const, danger: true, run: () => spamAndRefresh(ids) }]
      : []),
    { group: 90, order: 1, label: 'Delete', icon: 'trash', danger: true, run: () => deleteAndRefresh(ids) },
  ];
}

/** The mail of a row that was pressed with the right button: the message that heads it, and all that it stands for. */
export interface PressedMail {
  head: InboxMessage;
  own: string[];
  /** With those of the other rows, where it is one of several picked. */
  ids: string[];
  row: HTMLElement;
}

/** What stands under the pointer, for features that add to the menu of mail; nothing elsewhere. */
export function _zvCtxRow(target: Element): PressedMail | undefined {
  const row = target.closest<HTMLElement>('#panel-inbox :is([data-rowsel], [data-thread])');
  if (!row) return undefined;
  const { rowid = '', rowsel = '', thread = '' } = row.dataset;
  const context = _inboxThreadData[thread];
  const head = context ? context.msgs.at(-1) : [...inbox._inboxFlatMsgs, ...inbox._inboxThreadMsgs].find(({ id }) => id === rowid);
  const [own, ids] = context ? [threadIds(context), _inboxThrCtxIds(thread)] : [idsIn(rowsel), _inboxCtxIds(rowid)];
  return head && { head, row, own, ids };
}

addToContextMenu(({ target }) => {
  const pressed = _zvCtxRow(target);
  if (!pressed) return [];
  notePressed(pressed.ids);
  return itemsFor(pressed);
});
