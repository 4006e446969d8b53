/** What is typed under the stage opens the view that answers it; only what can't be placed goes to the assistant. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { type RecordHit, recordSearch } from '#book/search/shared/record-search.ts';
import { startAsk, type Understood } from '../../shared/ask.ts';
import type { RecordRef, ViewState } from '../../shared/view.ts';
import type { NoneView, PickView } from '../views/records.ts';
import { act } from './actions.ts';
import { answerOf } from './openers.ts';
import { openRec } from './records.ts';
import { done, goToStage, isShown, setBusy, show, takeBack, render, _zvsHome } from './stage.ts';
import { ST, stage } from './state.ts';
import { openWalkthrough } from './walkthroughs.ts';

const mostPicks = 20;

const chatBox = (): HTMLTextAreaElement | null => document.querySelector('#dashInput');

/** Hands a text to the assistant, whose conversation then stands on the stage. */
export async function ai(text: string): Promise<void> {
  setBusy(false);
  // A reply goes on in the same conversation, which is one step for Back.
  if (ST.stack.at(-1)?.view === 'ai') ST.stack.pop();
  ST.cur = { view: 'ai', said: text };
  render();
  const box = chatBox();
  if (!box || !ST.raw) return;
  const typed = box.value;
  box.value = text;
  const sent = ST.raw();
  box.value ||= typed;
  await sent;
  const place = stage();
  if (place) place.scrollTop = place.scrollHeight;
}

type Search = Extract<Understood, { view: 'search' }>;

/** One record opens, several are offered. A name that nobody has goes on in the conversation it was typed in. */
async function findRecord({ term, type }: Search, said: string, inConversation: boolean, waiting: ViewState): Promise<void> {
  const answer = await ask(recordSearch, { q: term, ...(type && { type }) });
  if (ST.cur !== waiting) return;
  const found: RecordHit[] = answer.ok ? answer.results.filter(({ id, otherSide }) => id && !otherSide).slice(0, mostPicks) : [];
  const [first] = found;
  if (first && found.length === 1) openRec(first.entityType, first.id);
  else if (first) done({ view: 'pick', said, term, rs: found } satisfies PickView);
  else if (inConversation || !answer.ok) await ai(said);
  else done({ view: 'none', said, term } satisfies NoneView);
}

/** The record whose page the user was on, to which Back returns. */
function openRecord(): (ViewState & RecordRef) | undefined {
  const stop = on._navCur;
  return stop?.kind === 'entity' && stop.type && stop.id ? { view: 'extrec', type: stop.type, id: stop.id } : undefined;
}

export async function _zvsAsk(text: string): Promise<void> {
  if (!isShown()) {
    const from = openRecord();
    if (!(await goToStage())) return;
    if (from) ST.cur = from;
  }
  const inConversation = ST.cur?.view === 'ai';
  const waiting: ViewState = { view: 'loading', said: text };
  show(waiting);
  setBusy(true);
  const answer = await ask(startAsk, { q: text });
  if (ST.cur !== waiting) return;
  if (!answer.ok) return ai(text);
  if (answer.view === 'home') return _zvsHome();
  if (answer.view === 'act') {
    takeBack();
    return act(answer.act, { who: answer.who });
  }
  if (answer.view === 'search') return findRecord(answer, text, inConversation, waiting);
  const open = answerOf(answer.view);
  if (!open) return ai(text);
  const view = await open(answer, text);
  if (ST.cur === waiting) done(view);
}

/** Sends what stands in the chat box: to the walkthrough on the stage, if that takes it, else as a request. */
export async function _zvsSend(): Promise<void> {
  const box = chatBox();
  const text = box?.value.trim();
  if (!box || !text) return;
  box.value = '';
  const state = ST.cur;
  if (state?.view === 'wiz' && openWalkthrough()?.typed?.(state as never, text)) return;
  await _zvsAsk(text);
}
