import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { leadNews } from '#book/leads/shared/news.ts';
import { roomInbox } from '../../shared/room-inbox.ts';
import { _roomBadgePaint, waiting } from './badge.ts';
import { _roomNewsRing } from './ring.ts';

const everyMs = 180_000;
const mostTold = 8;
let timer: ReturnType<typeof setInterval> | undefined;
let leadsSeenUntil: string | undefined;

/** Reads the counts, and only what is new of what readers did. */
export async function _roomBadgePoll(): Promise<void> {
  const answer = await ask(roomInbox, { only: 'new' });
  if (!answer.ok) return;
  waiting.unanswered = Number(answer.unanswered) || 0;
  waiting.newCount = Number(answer.newCount) || 0;
  _roomBadgePaint();
  _roomNewsRing(answer.items ?? []);
}

/** Tells the chat of the leads that came from outside since the window last asked. */
export async function _zvLeadEventPoll(): Promise<void> {
  const answer = await ask(leadNews, { since: leadsSeenUntil ?? '' });
  if (!answer.ok) return;
  const before = leadsSeenUntil;
  if (before === undefined) {
    leadsSeenUntil = answer.latest || new Date().toISOString();
    return;
  }
  const fresh = answer.items.filter(({ at }) => at > before);
  if (!fresh.length) return;
  leadsSeenUntil = fresh.reduce((latest, { at }) => (at > latest ? at : latest), before);
  on._zvChatNotify(fresh.length, fresh.slice(-mostTold));
}

function pollAll(): void {
  void _roomBadgePoll();
  void _zvLeadEventPoll();
  void on._zvTidyAutoPoll();
}

/** Asks for news now and every three minutes from then on. */
export function _roomBadgeStart(): void {
  pollAll();
  timer ??= setInterval(pollAll, everyMs);
}
