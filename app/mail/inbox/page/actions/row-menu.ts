/** What the right button offers on a row of mail. */
import { addToContextMenu, type ContextItem } from '#core/page/context-menu.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { partyAddress } from '../../shared/sort-key.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { _inboxThreadData, threadIds } from '../conversation/context.ts';
import { labelOf } from '../lists/loaded.ts';
import { _inboxCtxIds } from '../lists/selection.ts';
import { inbox } from '../state.ts';
import { _inboxFileIds } from './filing.ts';
import { _inboxFlagPickBulk } from './flags.ts';
import { _inboxArchiveIds, _inboxDoneIds, _zvCtxArchive, _zvCtxDone, deleteAndRefresh, spamAndRefresh } from './mailbox.ts';
import { _inboxMarkMsgs, heldCopies } from './read.ts';
import { _inboxRenameLabel } from './rename.ts';

function itemsFor(row: HTMLElement, head: InboxMessage, ids: string[]): ContextItem[] {
  const { left, bottom } = row.getBoundingClientRect();
  const at = new MouseEvent('click', { clientX: left + 24, clientY: bottom - 8 });
  const isThread = !row.dataset['rowid'];
  const hasUnread = heldCopies(ids).some(({ unread }) => unread);
  const domain = domainOf(partyAddress(head));
  const label = labelOf(domain);
  const done = (): unknown => (isThread ? _inboxDoneIds(ids.join(','), !head.done) : _zvCtxDone(head.id, !head.done));
  const archive = (): unknown => (isThread ? _inboxArchiveIds(ids, !head.archived) : _zvCtxArchive(head.id, !head.archived));
  return [
    {
      group: 10,
      label: hasUnread ? 'Mark read' : 'Mark unread',
      icon: hasUnread ? 'mailopen' : 'mail',
      run: () => _inboxMarkMsgs(ids, !hasUnread),
    },
    { group: 10, label: 'Flag…', icon: 'flag', run: () => _inboxFlagPickBulk(at, ids) },
    { group: 20, label: 'File under…', icon: 'building', run: () => _inboxFileIds(at, ids) },
    { group: 20, label: 'Rename label…', icon: 'pencil', disabled: !label, run: () => _inboxRenameLabel(domain, label) },
    { group: 30, label: head.done ? 'Not done' : 'Done', icon: 'check', run: done },
    { group: 30, label: head.archived ? 'Unarchive' : 'Archive', icon: 'archive', run: archive },
    { group: 90, label: 'Report as spam', icon: 'ban', danger: true, run: () => spamAndRefresh(ids) },
    { group: 90, label: 'Delete', icon: 'trash', danger: true, run: () => deleteAndRefresh(ids) },
  ];
}

addToContextMenu(({ target }) => {
  const row = target.closest<HTMLElement>('#panel-inbox :is([data-rowsel], [data-thread])');
  if (!row) return [];
  const { rowid = '', thread = '' } = row.dataset;
  const context = _inboxThreadData[thread];
  const head = context ? context.msgs.at(-1) : [...inbox._inboxFlatMsgs, ...inbox._inboxThreadMsgs].find(({ id }) => id === rowid);
  return head ? itemsFor(row, head, context ? threadIds(context) : _inboxCtxIds(rowid)) : [];
});
