import { ask } from '#core/page/ask.ts';
import { threadSummary } from '#mail/inbox/shared/summaries.ts';

/** Has the AI sum up one day of a place's mail. A day already summed up is answered without it. */
export async function _placeDigestSum(companyId: string, day: string, slotId: string, pressed: HTMLElement): Promise<void> {
  const messageIds = JSON.parse(pressed.dataset['ids'] || '[]') as string[];
  const slot = document.getElementById(`${slotId}_sum`);
  if (!messageIds.length || !slot) return;
  slot.hidden = false;
  slot.classList.remove('error');
  slot.textContent = `Summarizing ${day}…`;
  Object.assign(pressed.style, { opacity: '0.5', pointerEvents: 'none' });
  const answer = await ask(threadSummary, { messageIds, threadKey: `digest:${companyId}:${day}`, generate: true });
  const summary = answer.ok && 'summary' in answer ? answer.summary : '';
  slot.textContent = summary || ('error' in answer && answer.error) || 'Could not summarize';
  slot.classList.toggle('error', !summary);
  Object.assign(pressed.style, { opacity: '', pointerEvents: '' });
}
