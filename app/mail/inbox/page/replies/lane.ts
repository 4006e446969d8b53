/** The replies that wait for the user, worked through one by one, by keyboard if they like. */
import { latinKey } from '#core/page/latin-key.ts';
import { ask } from '#core/page/ask.ts';
import { on, wrap } from '#core/page/handlers.ts';
import { kept } from '#core/page/kept.ts';
import { type MenuEntry, openMenu } from '#core/page/kit.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showToast } from '#core/page/toast.ts';
import type { Refused } from '#core/shared/route.ts';
import { aboutReply, optOutSender, settleReply, snoozeReply } from '#day/briefs/shared/reply-triage.ts';
import { inbox } from '../state.ts';
import { _zvRLDraft, _zvRLSend } from './answer.ts';
import { drawList, setBusy } from './draw.ts';
import { _zvRLGo, _zvRLRefresh, leaveQueue } from './queue.ts';
import { type LaneState, state, current, laneShows } from './state.ts';

/** Does something with the reply that shows, which then leaves the queue; `done` says so. */
async function act<Answer extends { ok: true }>(
  step: (id: string) => Promise<Answer | Refused>,
  done: (id: string, msg: string, answer: Answer) => void,
): Promise<void> {
  const reply = current();
  if (!reply || state.busy) return;
  const { id } = reply;
  setBusy(true);
  const answer = await step(id);
  setBusy(false);
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Not done', msg: answer.error || 'not saved' });
  done(id, aboutReply(reply), answer);
  leaveQueue(id);
}

/** What was written into its box leaves the queue with a reply, and comes back with it. */
function backWithText(id: string): () => Promise<void> {
  const text = state.text[id];
  return () => {
    if (text) state.text[id] ||= text;
    return _zvRLRefresh();
  };
}

export const _zvRLDone = (): Promise<void> =>
  act(
    (id) => ask(settleReply, { action: 'done', id }),
    (id, msg) => on._replySayDone(id, { title: 'Done', msg }, backWithText(id)),
  );

const naps: Record<string, number> = { 'In 3 days': 3, 'In 1 week': 7, 'In 2 weeks': 14, 'In a month': 30 };

export function _zvRLSnooze(control?: HTMLElement): void {
  const anchor = control ?? document.querySelector('[title="Snooze (S)"]');
  const nap = ([label, days]: [string, number]): MenuEntry => ({
    label,
    run: () =>
      act(
        (id) => ask(snoozeReply, { action: 'snooze', id, days }),
        (id, msg) => on._replySaySnoozed(id, { title: 'Snoozed', msg }, backWithText(id)),
      ),
  });
  if (anchor && current()) openMenu(anchor, [{ heading: 'Snooze reply' }, ...Object.entries(naps).map(nap)], 'Snooze reply');
}

export function _zvRLMore(control: HTMLElement): void {
  const item = current();
  if (!item) return;
  const entries: MenuEntry[] = [
    { label: 'Open the email', icon: 'mail', run: () => on._inboxShowMessage(item.id) },
    'line',
    {
      label: 'Opt the sender out',
      icon: 'ban',
      danger: true,
      run: () =>
        act(
          (id) => ask(optOutSender, { action: 'unsubscribe', id }),
          (id, msg, { optedOut }) => on._replySayOptedOut(id, optedOut, backWithText(id), msg),
        ),
    },
  ];
  openMenu(control, entries, 'More');
}

/** What other features may call of the lane. */
export const _zvRL: {
  state: LaneState;
  refresh(): Promise<void>;
  go(at: number): Promise<void>;
  next(): Promise<void>;
  prev(): Promise<void>;
  done(): Promise<void>;
  snoozeMenu(): void;
} = {
  state,
  refresh: () => _zvRLRefresh(),
  go: (at) => _zvRLGo(at),
  next: () => _zvRLGo(state.idx + 1),
  prev: () => _zvRLGo(state.idx - 1),
  done: () => _zvRLDone(),
  snoozeMenu: () => _zvRLSnooze(),
};

/** Draws the lane into its columns, which were just made, and reads the queue. */
export async function _zvRLShow(): Promise<void> {
  drawList();
  if (state.items.length) void _zvRLGo(state.idx);
  await _zvRLRefresh();
}

export const _zvRepliesOpen = (): Promise<void> => on._inboxShowView('replies');

const keys: Record<string, () => unknown> = {
  r: () => _zvRLDraft(),
  s: () => _zvRLSnooze(),
  e: () => _zvRLDone(),
  j: () => _zvRL.next(),
  k: () => _zvRL.prev(),
};

document.addEventListener('keydown', (press) => {
  if (inbox._inboxBox !== 'replies' || !laneShows() || document.querySelector('dialog:modal, .menu:popover-open')) return;
  const target = press.target as HTMLElement;
  const isInBox = target.id === 'zvRLText';
  const isTyping = target.matches?.('input, textarea, select, [contenteditable]');
  const withCommand = press.ctrlKey || press.metaKey;
  if (press.key === 'Enter' && withCommand && (isInBox || !isTyping)) void _zvRLSend();
  else if (press.key === 'Escape' && isInBox) target.blur();
  else if (isTyping || withCommand || press.altKey || !Object.hasOwn(keys, latinKey(press))) return;
  else keys[latinKey(press)]!();
  press.preventDefault();
  press.stopPropagation();
});

const freshMs = 120_000;

/** The count beside "Replies" follows within two minutes, in a window that shows it. */
export function followQueue(): void {
  if (document.hidden || shownPanel() !== 'inbox' || !on._zvInbLookOn() || Date.now() - state.loadedAt < freshMs) return;
  state.loadedAt = Date.now();
  void _zvRLRefresh();
}

setInterval(followQueue, freshMs / 4);

// The replies that wait at work are none of life's.
wrap('_zvModeApply', 'replies', (before) => (mode) => {
  Object.assign(state, { loadedAt: 0, total: 0 });
  before(mode);
});

// With the inbox's sidebar on, the replies are worked through there. `zovira_triage_page` set to `old` keeps the page.
wrap('_triageRenderPage', 'replies', (before) => async () => {
  if (on._zvInbLookOn() && kept('zovira_triage_page') !== 'old') setTimeout(() => void _zvRepliesOpen());
  else await before();
});
