/** What is typed under the stage opens the view that answers it; only what can't be placed goes to the assistant. */
import { comparableName } from '#book/records/shared/comparable.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { Refused } from '#core/shared/route.ts';
import { type RecordHit, recordSearch } from '#book/search/shared/record-search.ts';
import { startAsk, startFuzzy, type Understood } from '../../shared/ask.ts';
import { holdsWords, wordsIn } from '../../shared/holds-words.ts';
import type { RecordRef, ViewState } from '../../shared/view.ts';
import { mayBeName } from '../box/find.ts';
import { takePrefix } from '../box/hint.ts';
import type { NoneView, PickView } from '../views/records.ts';
import { act, canAct } from './actions.ts';
import { answerOf } from './openers.ts';
import { openFound } from './records.ts';
import { cameFrom, done, goToStage, isShown, setBusy, show, takeBack, render, leaveView, _zvsHome } from './stage.ts';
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

/** The records of a name, else those whose names are nearly so. */
async function findNamed({ term, type, update }: Search): Promise<RecordHit[] | undefined> {
  const answer = await ask(recordSearch, { q: term, mode: on._zvUiMode(), ...(type && { type }) });
  if (!answer.ok) return undefined;
  const found = answer.results.filter(({ id, otherSide }) => id && !otherSide).slice(0, mostPicks);
  // A stage is that of a deal first, and may be anyone's.
  if (!found.length && type && update) return findNamed({ view: 'search', term });
  // Whoever asks for an account may mean a partner.
  const partners = !found.length && type === 'company' && (await findNamed({ view: 'search', term, type: 'partner' }));
  if (partners && partners.length) return partners;
  const near = answer.results.length > 0 ? undefined : await ask(startFuzzy, { q: term, type, mode: on._zvUiMode() });
  if (!near?.ok) return found;
  return near.rows.map(({ type: entityType, id, name, sub }) => {
    return { id, entityType, name, sub, label: name, entityLabel: entityType === 'company' ? 'Company' : 'Contact' };
  });
}

/** One record opens, several are offered. A name that nobody has goes on in the conversation it was typed in. */
async function findRecord(search: Search, said: string, inConversation: boolean, waiting: ViewState): Promise<void> {
  const { term, update, isGuess } = search;
  const found = await findNamed(search);
  if (ST.cur !== waiting) return;
  const [first] = found ?? [];
  // "Cold room" among "Cold room" and "Cold room, phase 2" is that one, and "Marsvik" the company and not all who work there.
  const same = (found ?? []).filter(({ name }) => comparableName(name) === comparableName(term));
  const named = (found ?? []).filter(({ name }) => holdsWords(name, wordsIn(term)));
  const [only] = [same, named, found ?? []].find(({ length }) => length === 1) ?? [];
  if (only) openFound(only.entityType, only.id, update && { said, ...update });
  else if (found && first) done({ view: 'pick', said, term, rs: found, ...(update && { update }) } satisfies PickView);
  else if (inConversation || isGuess || !found) await ai(said);
  else done({ view: 'none', said, term } satisfies NoneView);
}

/** The record whose page the user was on, to which Back returns. */
function openRecord(): (ViewState & RecordRef) | undefined {
  const stop = on._navCur;
  return stop?.kind === 'entity' && stop.type && stop.id ? { view: 'extrec', type: stop.type, id: stop.id } : undefined;
}

/** A text as it is understood; a name alone goes on from what the box was readied for, such as "update ". */
async function read(text: string, prefix: string, inConversation: boolean): Promise<({ ok: true } & Understood) | Refused> {
  const answer = await ask(startAsk, { q: text, ...(inConversation && { talk: '1' }) });
  const name = !answer.ok ? mayBeName(text) && text : answer.view === 'search' && !answer.update && answer.term;
  if (!prefix || !name) return answer;
  return ask(startAsk, { q: `${prefix}${name}` });
}

export async function _zvsAsk(text: string, prefix = ''): Promise<void> {
  if (!isShown()) {
    const from = openRecord();
    if (!(await goToStage())) return;
    if (from) cameFrom(from);
  }
  const inConversation = ST.cur?.view === 'ai';
  const waiting: ViewState = { view: 'loading', said: text };
  show(waiting);
  setBusy(true);
  const answer = await read(text, prefix, inConversation);
  if (ST.cur !== waiting) return;
  if (!answer.ok) return ai(text);
  if (answer.view === 'home') return _zvsHome();
  if (answer.view === 'act') {
    if (!canAct(answer.act)) return ai(text);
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
  const prefix = takePrefix();
  const state = ST.cur;
  const typed = state?.view === 'wiz' ? openWalkthrough()?.typed : undefined;
  if (typed && /^(?:stop|cancel|close)\.?$/i.test(text)) return leaveView();
  if (typed?.(state as never, text)) return;
  await _zvsAsk(text, prefix);
}
