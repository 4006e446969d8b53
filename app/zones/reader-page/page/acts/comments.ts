import { html, type Html } from '#core/page/html.ts';
import type { RoomState } from '#zones/hub/shared/operations.ts';
import { act } from '../base/act.ts';
import { readZone } from '../base/api.ts';
import { busy, byId, clear, previewRefusal, say, sayDone, typedIn } from '../base/controls.ts';
import { dayAndTime } from '../base/dates.ts';
import { liveUpdate, sendAct } from '../base/live.ts';
import { _linkify, button, chip, errorLine, form, inRow, line, noteLine, submit, textBox } from '../base/markup.ts';
import { rememberName, whoAmI, zone } from '../base/state.ts';
import { identity } from './identity.ts';

export function renderComments(comments: RoomState['comments']): Html {
  if (!comments.length) return html`<div data-hint>${noteLine('No comments yet — start the thread below.')}</div>`;
  const host = zone.PAYLOAD?.sharedBy?.name?.trim().toLowerCase();
  return html`${comments.map(({ name = '', text, at, owner }) => {
    const isHost = owner || (Boolean(host) && name.trim().toLowerCase() === host);
    return line(html`<b>${name || 'Someone'}</b> ${isHost && chip('shared this room')}`, dayAndTime(at), _linkify(text));
  })}`;
}

export function commentsCard(): Html {
  const buttons = [button('Send as a question', act('sendQuestion'), { id: 'cAsk' }), submit('Post comment', { id: 'cSend' })];
  return html`<section class="zp-card" id="commentsCard"><h3>Discussion</h3>
    <div data-hint>${noteLine(html`Comments start a thread here. Have a question? Use <b>Ask a question</b> in the Q&amp;A card above — answers land there.`)}</div>
    <div>${renderComments(zone.comments)}</div>
    ${form(act('sendComment'), [textBox('text', 'Write a comment…', { maxlength: 2000 }), inRow(identity(), buttons), errorLine()])}
  </section>`;
}

export async function post(kind: 'comment' | 'question'): Promise<void> {
  const isQuestion = kind === 'question';
  const pressed = byId<HTMLButtonElement>(isQuestion ? 'cAsk' : 'cSend');
  const name = whoAmI();
  const { text } = typedIn(pressed, 'text');
  if (zone.PREVIEW) return say(pressed, previewRefusal);
  if (!name) return say(pressed, 'Add your name so they know who’s writing.', 'name');
  if (!text) return say(pressed, isQuestion ? 'Type your question first.' : 'Write something first.', 'text');
  say(pressed, '');
  const answer = await busy(pressed, isQuestion ? 'Sending…' : 'Posting…', sendAct({ kind, name, text }));
  if (!answer.ok) return say(pressed, answer.error);
  rememberName(name);
  clear(pressed, { text });
  if (isQuestion) return sayDone(pressed, 'Sent — they get it in zovira, and the answer lands right here.');
  const fresh = await readZone({ have: zone.PAYLOAD?.publishedAt });
  if (fresh.ok) liveUpdate(fresh);
}

export function sendComment(): Promise<void> {
  return post('comment');
}

export function sendQuestion(): Promise<void> {
  return post('question');
}
