/** What can be done with the open message or conversation, and which of it the user keeps on the bar. */
import { on } from '#core/page/handlers.ts';
import { keep } from '#core/page/kept.ts';
import type { IconKey } from '#core/page/kit.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _mailCounterparty } from '../conversation/handlers.ts';
import { keptList } from './favourites.ts';
import { _inboxFileIds } from './filing.ts';
import { _inboxFlagPick } from './flags.ts';
import { _inboxArchiveIds, _inboxDeleteThread, _inboxDoneIds, deleteAndRefresh, spamAndRefresh } from './mailbox.ts';
import { _inboxMarkMsgs, lastReceived } from './read.ts';
import { _inboxCreateTask } from './task.ts';

/** What is open: a conversation, and the message of it that is on screen, else its newest. */
export interface Opened {
  hash: string;
  title: string;
  ids: string[];
  message: InboxMessage;
}

export interface BarItem {
  label: string;
  icon: IconKey;
  tip?: string;
  danger?: boolean;
  workOnly?: boolean;
  run(opened: Opened, press: MouseEvent): unknown;
}

const compose = (label: string, icon: IconKey, mode: 'reply' | 'replyall' | 'forward', ai = false): BarItem => ({
  label,
  icon,
  run: ({ hash }) => on._inboxBarCompose(hash, mode, ai),
});

export const barItems: Record<string, BarItem> = {
  reply: compose('Reply', 'reply', 'reply'),
  replyall: compose('Reply all', 'replyall', 'replyall'),
  forward: compose('Forward', 'forward', 'forward'),
  ai: { ...compose('AI draft', 'sparkle', 'reply', true), tip: 'Reply, starting from an AI draft' },
  qa: {
    label: 'Q&A',
    icon: 'table',
    tip: 'Answer this email’s questions in a table',
    run: ({ hash }) => on._inboxQaTable(hash),
  },
  invite: {
    label: 'Invite',
    icon: 'calendarday',
    tip: 'Send a calendar invite',
    run: ({ hash }) => on._inboxCreateInvite(hash),
  },
  task: {
    label: 'Task',
    icon: 'task',
    tip: 'Make a task from this',
    run: ({ title, message }) => _inboxCreateTask(_mailCounterparty(message), title),
  },
  enroll: {
    label: 'Enroll',
    icon: 'steps',
    tip: 'Enroll in a sequence',
    workOnly: true,
    run: ({ hash }, press) => on._inboxEnrollThread(hash, (press.target as Element).closest('button')!),
  },
  archive: { label: 'Archive', icon: 'archive', tip: 'Archive this conversation', run: ({ ids }) => _inboxArchiveIds(ids, true) },
  del: { label: 'Delete', icon: 'trash', tip: 'Delete this message', danger: true, run: ({ message }) => deleteAndRefresh([message.id]) },
  delthr: {
    label: 'Delete thread',
    icon: 'layers',
    tip: 'Delete the whole conversation',
    danger: true,
    run: ({ hash }) => _inboxDeleteThread(hash),
  },
  done: {
    label: 'Done',
    icon: 'check',
    tip: 'Hide from the inbox; it stays with its company',
    run: ({ ids }) => _inboxDoneIds(ids.join(','), true),
  },
  unread: {
    label: 'Mark unread',
    icon: 'mail',
    run: ({ ids, message }) => _inboxMarkMsgs([(message.dir === 'in' ? message : lastReceived(ids))?.id ?? ''], true),
  },
  flag: { label: 'Flag', icon: 'flag', run: ({ message }, press) => _inboxFlagPick(press, message.id, message.flagColor ?? '') },
  file: {
    label: 'File under…',
    icon: 'building',
    tip: 'File this conversation under a company',
    run: ({ ids }, press) => _inboxFileIds(press, ids),
  },
  spam: { label: 'Spam', icon: 'ban', tip: 'Report as spam', danger: true, run: ({ message }) => spamAndRefresh([message.id]) },
};

export const _ZV_BAR_DEFAULT: readonly string[] = Object.keys(barItems);
const pinnedAtFirst = new Set(['reply', 'replyall', 'forward', 'ai', 'qa', 'invite', 'task', 'enroll', 'archive', 'del', 'delthr']);
const itemsKey = 'zovira_inbox_baritems';

export interface Arranged {
  k: string;
  /** False for what lives in the More menu. */
  on: boolean;
}

/** The saved arrangement wins; what is new comes at its end. */
export function _inboxBarItems(): Arranged[] {
  const states = new Map<string, boolean>();
  for (const saved of keptList(itemsKey) as (Partial<Arranged> | null)[]) {
    if (saved?.k && _ZV_BAR_DEFAULT.includes(saved.k) && !states.has(saved.k)) states.set(saved.k, saved.on !== false);
  }
  for (const key of _ZV_BAR_DEFAULT) if (!states.has(key)) states.set(key, pinnedAtFirst.has(key));
  return [...states].map(([k, isOn]) => ({ k, on: isOn }));
}

export function _inboxBarItemsSave(items: readonly Arranged[]): void {
  keep(itemsKey, JSON.stringify(items));
}

export function isOffered({ k }: Arranged): boolean {
  return !(barItems[k]?.workOnly && on._zvUiMode() === 'life');
}
