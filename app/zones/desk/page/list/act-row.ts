// One thing that a reader did, with the box to answer it in.
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, pill, textArea } from '#core/page/kit.ts';
import { phrase } from '#core/shared/phrase.ts';
import { _inboxHashKey } from '#mail/inbox/shared/turns/threads.ts';
import { asked } from '#zones/hub/shared/form-answers.ts';
import { verbOf, type ThreadEntry, type ZoneEvent } from '#zones/hub/shared/room-inbox.ts';
import { subjectOf } from '../../shared/needs.ts';
import { _saRiWhen } from '../drawing.ts';
import { _zvZoneActPill } from '../kinds.ts';

/** By answer box, the question that it was pointed at. */
export const pointedAt: Map<string, string> = new Map();
const repliable = new Set(['comment', 'note', 'request', 'ping']);

export const boxId = (kind: 'A' | 'R', roomId: string, at: string): string => `ri${kind}_${roomId}_${_inboxHashKey(at)}`;

/** What the owner published as the answer; readers may have answered on the page before and after. */
export function liveAnswer(thread: ThreadEntry[], at: string): string {
  return thread.find(({ to }) => to === at)?.text ?? '';
}

function box(id: string, label: string, send: Html): Html {
  return textArea({ label, bare: true, rows: 1, end: send, more: { id, placeholder: `${label}…`, 'data-draft': id, 'data-enter': true } });
}

function conversation({ roomId = '', at, name = '', text = '', thread: given, answered }: ZoneEvent): Html {
  const thread: ThreadEntry[] = given?.length ? given : [{ kind: 'q', who: name, text, at }];
  const [key, id, questions] = [_inboxHashKey(at), boxId('A', roomId, at), thread.filter(({ kind }) => kind === 'q')];
  const [picked, target] = [questions.find((one) => one.at === pointedAt.get(id)), pointedAt.get(id) ?? at];
  const bubble = (entry: ThreadEntry): Html => {
    const live = entry.kind === 'q' && liveAnswer(thread, entry.at);
    const pick = entry.kind === 'q' && (live || answered || questions.length > 1);
    return html`<div class="zone-bubble" data-kind="${entry.kind}">
      <div class="row sm muted"><span class="grow">${entry.who || 'Someone'} ${entry.kind === 'q' ? 'asked' : 'answered'}</span>
        ${pick && button({ label: live ? 'Change the answer' : 'Answer this', small: true, kind: 'quiet', press: call('_saRiPick', roomId, key, entry.at) })}</div>
      <p>${entry.text}</p></div>`;
  };
  if (answered && !picked) return html`${thread.map(bubble)}`;
  const live = liveAnswer(thread, target);
  const quoted = picked?.text && `: “${picked.text.slice(0, 80)}${picked.text.length > 80 ? '…' : ''}”`;
  const send = html`${live && button({ label: 'Withdraw', small: true, kind: 'quiet', press: call('_saRiRetract', roomId, target, element) })}
    ${button({ label: 'Answer', small: true, kind: 'line', press: call('_saRiAnswer', roomId, target, element, id) })}`;
  return html`${thread.map(bubble)}<input type="hidden" id="riT_${roomId}_${key}" value="${target}" />
    <p class="sm muted" id="riL_${roomId}_${key}">${picked && html`Answering <b>${picked.who || 'this question'}</b>${quoted}${live && ' — editing the answer already live'}`}</p>
    ${box(id, 'Answer on the zone', send)}`;
}

function contentOf(item: ZoneEvent): Html {
  const { kind, roomId = '', at, text, fields = {}, isTheirs, entityId = '', entityType = '', variant = '' } = item;
  if (!isTheirs && kind === 'question' && item.threadTail !== false) return conversation(item);
  if (!isTheirs && kind === 'quote') return on._quoteRowHtml(item);
  // A file waits on the reader's Work Zone until its owner saves it to the account.
  if (kind === 'drop' && entityType === 'work_zone' && !isTheirs)
    return button({ label: 'See the file', small: true, kind: 'line', press: call('_roomManage', roomId, entityId, entityType, variant) });
  const reply = button({ label: 'Reply', small: true, kind: 'line', press: call('_saRiReply', roomId, at, element) });
  return html`${text && html`<p>${text}</p>`}${Object.entries(fields).map(([question, answer]) => html`<p><span class="muted">${asked(question)}</span> ${answer}</p>`)}
    ${!isTheirs && repliable.has(kind) && box(boxId('R', roomId, at), 'Reply on the zone', reply)}`;
}

export function actRow(item: ZoneEvent): Html {
  const { kind, roomId = '', roomName, at, isNew, answered, threadTail, quoteOpen, isTheirs, isDown } = item;
  const name = item.name?.trim() || 'Someone';
  const waits = !isTheirs && !isDown && (kind === 'question' ? !answered && threadTail !== false : quoteOpen);
  const remove = button({
    label: '✕',
    small: true,
    kind: 'quiet',
    press: call('_saRiDelete', roomId, at, kind, element),
    more: { title: 'Remove', 'aria-label': 'Remove' },
  });
  return html`<div class="zone-act" data-ri="${roomId}|${at}">${avatar({ name, size: 20 })}<div class="grow">
    <div class="row"><b data-who>${name}</b><span class="muted cut" data-where>${roomName}</span>${_zvZoneActPill(item)}
      <span class="cut">${verbOf(item)}${!item.did && phrase(': ', subjectOf(item))}</span>${waits ? pill('Waiting', 'amber') : isNew && kind !== 'view' && pill('New')}
      <span class="grow"></span><span class="num sm muted">${_saRiWhen(at)}</span>${!isTheirs && remove}</div>
    ${contentOf(item)}</div></div>`;
}
