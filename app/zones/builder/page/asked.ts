// What readers asked on the page. An answer given here is on it at once, whatever else waits to be published.
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, pill, partHead, textArea } from '#core/page/kit.ts';
import { isAnswered } from '#zones/hub/shared/engagement.ts';
import { _riAnswersFor, authorOf } from '#zones/hub/shared/threads.ts';
import { _roomState, byId } from './state.ts';

/** What is typed under each question, until it is sent: a publish draws the form anew. */
const typed = new Map<string, string>();
const boxOf = (at: string): string => `rbAsked_${_roomState.roomId}_${at.replaceAll(/\W/g, '')}`;

interface Asked {
  at: string;
  q: string;
  by: string;
  a: string;
  /** What colleagues and readers answered on the page. */
  others: { who: string; text: string }[];
  waits: boolean;
}

function asked(): Asked[] {
  const { room } = _roomState.pf;
  return (room?.activity ?? []).flatMap((act) => {
    if (!room || act?.kind !== 'question' || !act.text) return [];
    const { a = '' } = room.content?.qa?.find(({ at }) => at === act.at) ?? {};
    const others = _riAnswersFor(room, act.at).filter(({ text }) => text !== a);
    return { at: act.at, q: act.text, by: authorOf(room, act), a, others, waits: !isAnswered(act, room) };
  });
}

function question({ at, q, by, a, others, waits }: Asked): Html {
  const id = boxOf(at);
  const send = button({ label: a ? 'Update the answer' : 'Answer', small: true, kind: 'line', press: call('_rbAskedSend', at, element) });
  return html`<p><b>${by}</b> ${q} ${waits && pill('Waiting', 'amber')}</p>
    ${others.map(({ who, text }) => html`<p class="hint">${who}: ${text}</p>`)}
    ${textArea({ label: `Your answer to ${by}`, bare: true, rows: 2, value: typed.get(id) ?? a, end: send, input: call('_rbAskedType', element), more: { id, placeholder: 'Answer on the zone…', 'data-enter': true } })}`;
}

export function askedHtml(): Html {
  const questions = asked();
  return html`${questions.length > 0 && html`${partHead({ title: 'Questions & answers', count: questions.length })}${questions.map(question)}`}`;
}

export function _rbAskedType({ id, value }: HTMLTextAreaElement): void {
  typed.set(id, value);
}

/** An empty box takes the answer back. */
export async function _rbAskedSend(at: string, pressed: HTMLButtonElement): Promise<void> {
  const { roomId, pf } = _roomState;
  const id = boxOf(at);
  const a = byId(id)?.value.trim() ?? '';
  const before = asked().find((one) => one.at === at);
  if (!a && !before?.a) return byId(id)?.focus();
  await on._saRiAnswer(roomId, at, pressed, id, () => {
    typed.delete(id);
    const { content } = pf.room ?? {};
    if (content) content.qa = [...(content.qa ?? []).filter((one) => one.at !== at), ...(a ? [{ at, q: before?.q, a }] : [])];
    const place = byId<HTMLElement>('rbAsked');
    if (place && _roomState.pf === pf) place.innerHTML = askedHtml().text;
  });
}
