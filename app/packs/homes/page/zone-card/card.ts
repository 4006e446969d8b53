/** A Rudi Zadu on its own record page: who may open it, how far they are, what they asked, and its editor. */
import { ask } from '#core/page/ask.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { call, checked, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, pill, sectionHead, textArea, toggle } from '#core/page/kit.ts';
import { asksBeforeLeaving } from '#core/page/leaving.ts';
import { tableName } from '#core/shared/records.ts';
import { text } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { answerQuestion, pullZone } from '#zones/hub/shared/zone.ts';
import { requireSignIn } from '../../shared/buyer-zone.ts';
import type { BuyerZone } from '../../shared/home-records.ts';
import { asked } from '../../shared/listing.ts';
import { byId } from '../zone-edit/find.ts';
import { _bzDraft, _bzRec, holdZone, _bzLoad, type ReaderQuestion, type ZoneInHand } from './in-hand.ts';
import { processHtml } from './process.ts';

const [table, room] = [tableName('buyer_zone'), tableName('prospect_room')];
/** What the readers did, as it was last pulled. */
export let _bzActivity: Act[] = [];
/** What is typed under each question, until it is sent. */
export const typedAnswers: Map<string, string> = new Map<string, string>();
asksBeforeLeaving(() => [...typedAnswers.values()].some((answer) => answer.trim() !== ''));

const done = (title: string, msg?: string): void => void on.showToast({ kind: 'success', title, msg });

async function questionsOf(roomId: string): Promise<ReaderQuestion[] | undefined> {
  const answer = roomId && (await ask(oneRecord, { type: room, id: roomId }));
  if (!answer || !answer.ok) return undefined;
  const { qa = [] } = (answer.record['content'] ?? {}) as ZonePayload;
  return qa.flatMap(({ at = '', q, a, askedBy }) => (at && q ? { at, q, a: text(a), who: text(askedBy) } : []));
}

export async function loadCard(id: string): Promise<ZoneInHand | undefined> {
  const [found, draft] = await Promise.all([ask(oneRecord, { type: table, id }), _bzLoad(id, true)]);
  if (!found.ok) return undefined;
  const roomId = draft?.roomId ?? '';
  const { roomIntake = [] } = found.record as Partial<ZoneInHand>;
  const held = { ...(found.record as BuyerZone), roomId, roomIntake, _roomQa: (await questionsOf(roomId)) ?? [] };
  holdZone(held);
  return held;
}

function questionHtml(zoneId: string, { at, q, a, who }: ReaderQuestion): Html {
  const box = textArea({
    label: `Your answer to ${who || 'them'}`,
    bare: true,
    rows: 2,
    value: typedAnswers.get(at) ?? a,
    input: call('_bzAnswerTyped', element),
    more: { id: `bzA_${at}`, 'data-at': at },
  });
  return html`<div class="bz-question"><p><b>${who || 'Somebody'}</b> <span class="muted">${nearDay(at)}</span> ${a ? pill('Answered', 'green') : pill('Waiting', 'amber')}</p>
    <p>${q}</p>${box}${button({ label: a ? 'Update the answer' : 'Answer', small: true, kind: 'line', press: call('_bzAnswer', zoneId, at) })}</div>`;
}

export function cardHtml(zone: ZoneInHand): Html {
  return html`<div id="bzCard" data-zone="${zone.id}">${inside(zone)}</div>`;
}

function inside({ id, signIn, stage, roomId, _roomQa, roomIntake }: ZoneInHand): Html {
  const check = roomId && button({ label: 'Check for questions', small: true, press: call('_bzPull', id) });
  const forms = roomIntake.map(({ formTitle, name, at, fields = {} }) => {
    const said = Object.entries(fields).map(([label, given]) => html`<p><span class="muted">${asked(label)}</span> ${text(given)}</p>`);
    return html`<div class="bz-question"><p><b>${formTitle || 'A form'}</b> <span class="muted">${name} ${nearDay(at)}</span></p>${said}</div>`;
  });
  return html`${toggle({ label: 'They must sign in to open it', checked: signIn === true, change: call('_bzSignIn', id, checked, element) })}
    ${processHtml(id, _bzDraft?.id === id ? _bzDraft.steps : [], text(stage))}
    ${sectionHead({ title: 'Their questions', count: _roomQa.length, actions: html`<span id="bzQaMsg" class="sm muted" role="status"></span>${check}` })}
    ${_roomQa.length ? _roomQa.map((one) => questionHtml(id, one)) : empty({ text: roomId ? 'Nobody has asked anything yet.' : 'Their page is not published yet.' })}
    ${forms.length > 0 && html`${sectionHead({ title: 'What they filled in', count: forms.length })}${forms}`}
    <div class="zt-row">${button({ label: 'Edit the page', kind: 'line', press: call('_bzEditToggle', element, id) })}</div><div id="bzBuilderMount" hidden></div>`;
}

/** Draws the card anew from what is in hand. An editor that is open in it stays. */
export function _bzRepaint(zoneId: string): void {
  const place = byId('bzCard');
  if (!_bzRec || _bzRec.id !== zoneId || place?.dataset['zone'] !== zoneId) return;
  const builder = byId('bzBuilderMount');
  const isOpen = builder !== null && !builder.hidden;
  if (isOpen) on._rbDraftFlush();
  const focusAgain = rememberFocus();
  place.innerHTML = inside(_bzRec).text;
  if (!isOpen) return focusAgain(place);
  byId('bzBuilderMount')?.replaceWith(builder);
  const toggled = place.querySelector<HTMLElement>('[onclick^="_bzEditToggle"]');
  if (toggled) toggled.textContent = closeLabel;
  focusAgain(place);
}

export async function _bzSignIn(id: string, required: boolean, box: HTMLInputElement): Promise<void> {
  box.disabled = true;
  const answer = await ask(requireSignIn, { id, required });
  box.disabled = false;
  if (!answer.ok) {
    box.checked = !required;
    return void on.showToast({ kind: 'error', title: 'Require sign-in', msg: answer.error });
  }
  if (_bzRec?.id === id) _bzRec.signIn = answer.required;
  const said = answer.live
    ? 'The live page has the rule now.'
    : answer.error
      ? `Saved; the live page will get it at the next Update (${answer.error}).`
      : 'Saved — it applies when the page is published.';
  done(answer.required ? 'Sign-in required' : 'Sign-in off', said);
}

export async function _bzPull(zoneId: string): Promise<void> {
  const zone = _bzRec;
  if (zone?.id !== zoneId || !zone.roomId) return;
  const say = (words: string): void => {
    const line = byId('bzQaMsg');
    if (line) line.textContent = words;
  };
  say('Checking…');
  const pulled = await ask(pullZone, { id: zone.roomId });
  say('');
  if (!pulled.ok) return on._bzFail('Could not check for questions', pulled.error || 'could not check');
  _bzActivity = pulled.activity;
  const [questions, fresh] = await Promise.all([questionsOf(zone.roomId), ask(oneRecord, { type: table, id: zoneId })]);
  if (questions) zone._roomQa = questions;
  if (fresh.ok) zone.roomIntake = (fresh.record as Partial<ZoneInHand>).roomIntake ?? [];
  _bzRepaint(zoneId);
}

export function _bzAnswerTyped({ dataset, value }: HTMLTextAreaElement): void {
  typedAnswers.set(dataset['at'] ?? '', value);
}

export async function _bzAnswer(zoneId: string, at: string): Promise<void> {
  const words = byId<HTMLTextAreaElement>(`bzA_${at}`)?.value.trim();
  if (!words) return on._bzFail('Could not answer', 'Type the answer first.');
  const answer = await ask(answerQuestion, { id: _bzRec?.roomId ?? '', at, a: words });
  if (!answer.ok) return on._bzFail('Could not answer', answer.error || 'could not answer');
  // What was typed on meanwhile waits for the next press.
  if (typedAnswers.get(at)?.trim() === words) typedAnswers.delete(at);
  done('Answered — it is on their page');
  await _bzPull(zoneId);
}

/** Their page was published, or taken down: the record has its new links now. */
export async function refreshCard(zoneId: string): Promise<void> {
  if (_bzRec?.id !== zoneId) return;
  const [fresh, draft] = await Promise.all([ask(oneRecord, { type: table, id: zoneId }), _bzLoad(zoneId, true)]);
  if (fresh.ok && _bzRec?.id === zoneId) Object.assign(_bzRec, fresh.record, draft && { roomId: draft.roomId });
  _bzRepaint(zoneId);
}

const [openLabel, closeLabel] = ['Edit the page', 'Close the editor'];

/** Opens the zone builder in the card, or closes it. While it is open the card is as high as it needs. */
export async function _bzEditToggle(pressed: HTMLButtonElement, zoneId: string): Promise<void> {
  const host = byId('bzBuilderMount');
  if (!host) return;
  const card = host.closest<HTMLElement>('.card');
  if (!host.hidden && host.childElementCount) {
    on._rbDraftFlush();
    host.hidden = true;
    host.replaceChildren();
    if (card?.dataset['bzStyle'] !== undefined) {
      card.setAttribute('style', card.dataset['bzStyle']);
      delete card.dataset['bzStyle'];
    }
    pressed.textContent = openLabel;
    return;
  }
  if (card) {
    card.dataset['bzStyle'] ??= card.getAttribute('style') ?? '';
    card.style.setProperty('--most', '100000px');
  }
  Object.assign(pressed, { disabled: true, textContent: 'Opening…' });
  host.hidden = false;
  host.textContent = 'Loading the page…';
  try {
    await on._roomOpen(zoneId, 'buyer_zone', { inline: true, mount: host.id });
    pressed.textContent = closeLabel;
  } catch (error) {
    host.innerHTML = html`<p class="late" role="alert">Could not open the editor: ${(error as Error).message}</p>`.text;
    pressed.textContent = openLabel;
  }
  pressed.disabled = false;
}
