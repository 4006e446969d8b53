/** The queue of replies: read, walked through, and left by what is done. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { ReplyWaiting } from '#day/briefs/shared/reply-triage.ts';
import { readBriefDraft } from '#day/briefs/shared/send-draft.ts';
import { readMessage } from '../../shared/routes.ts';
import { drawList, drawReading } from './draw.ts';
import { state, current, isCurrent, laneShows } from './state.ts';

/** Gives whether the same reply is open as before. */
async function readQueue(): Promise<boolean> {
  state.loadedAt = Date.now();
  const answer = await on._replyTriageFetch();
  if (!answer.ok) {
    if (!state.items.length) state.error = 'Could not load replies.';
    return true;
  }
  state.hasRead = true;
  // The user may have gone on to another reply meanwhile.
  const open = current();
  const items = [...answer.items];
  let at = items.findIndex(({ id }) => id === open?.id);
  // One that is being answered stays: else the next words would go into an answer to somebody else.
  const isAnswered = open !== undefined && at < 0 && Boolean(state.text[open.id]?.trim());
  if (isAnswered) items.splice((at = Math.min(state.idx, items.length)), 0, open);
  Object.assign(state, { error: '', items, total: answer.total + Number(isAnswered), loadedAt: Date.now() });
  state.idx = at >= 0 ? at : Math.max(0, Math.min(state.idx, items.length - 1));
  return at >= 0;
}

/** Puts a waiting draft into the reply's box; false when it has no text. */
export async function loadDraft(item: ReplyWaiting, draftId: string, note: string): Promise<boolean> {
  const { id } = item;
  const answer = await ask(readBriefDraft, { id: draftId });
  const isElsewhere = answer.ok && answer.draft.inComposer;
  item.draftId = isElsewhere ? '' : draftId;
  if (isElsewhere) {
    state.note[id] = 'You began this answer in the composer: it waits under Drafts';
    return true;
  }
  const body = answer.ok ? answer.draft.bodyText.trim() : '';
  // What the user began to write meanwhile is theirs.
  if (!body || state.text[id]?.trim()) return body !== '';
  state.text[id] = body;
  state.note[id] = note;
  return true;
}

/** Opens a reply of the queue. Nothing here asks the AI. */
export async function _zvRLGo(at: number): Promise<void> {
  state.idx = Math.max(0, Math.min(at, state.items.length - 1));
  const item = current();
  state.msg = null;
  drawList();
  drawReading();
  if (!item) return;
  const { id, from, subject, snippet, draftId } = item;
  const [answer] = await Promise.all([
    ask(readMessage, { id }),
    draftId && !state.text[id] ? loadDraft(item, draftId, 'Draft · review before sending') : undefined,
  ]);
  if (!isCurrent(id)) return;
  state.msg = answer.ok ? answer.message : { id, dir: 'in', from, subject, bodyText: snippet, thin: true };
  drawReading();
}

export async function _zvRLRefresh(): Promise<void> {
  const isSame = await readQueue();
  on._zvInbAScreens.run();
  if (!laneShows()) return;
  drawList();
  if (!isSame || !state.msg) await _zvRLGo(state.idx);
}

export function leaveQueue(id: string): void {
  const at = state.items.findIndex((item) => item.id === id);
  if (at < 0) return;
  state.items.splice(at, 1);
  state.total = Math.max(0, state.total - 1);
  delete state.text[id];
  delete state.note[id];
  const wasCurrent = at === state.idx;
  if (at < state.idx) state.idx -= 1;
  on._zvInbAScreens.run();
  if (wasCurrent) void _zvRLGo(state.idx);
  else drawList();
}
