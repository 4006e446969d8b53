/** Everything that was asked from inside Rudi Zadus: by one buyer, or about one home. Answered here, it is on their page at once. */
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, pill, sectionHead, textArea } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import type { InterestQuestion } from '../../shared/buyer-zone.ts';
import { packCards } from '../../shared/pack-cards.ts';
import { _cfavWhen, type CardInterest, type Interest, interestFor, readInterest } from './read.ts';
import './interest.css';

declare module '#core/page/sections.ts' {
  interface CardContext {
    zq?: CardInterest | undefined;
  }
}
/** What is typed in the answer boxes, until it is sent: the page may be drawn anew meanwhile. */
const typed = new Map<string, string>();

export const _ziAnswerKey = ({ roomId, at }: Pick<InterestQuestion, 'roomId' | 'at'>): string => `ziA_${roomId}_${at.replace(/\W/g, '')}`;

function questionsIn({ questions, zones }: Interest, listing: boolean): readonly InterestQuestion[] {
  return listing ? questions : zones.flatMap((zone) => zone.questions);
}
export function _ziWaiting(answer: Interest, listing: boolean): number {
  return questionsIn(answer, listing).filter((one) => !one.answer).length;
}

/** What waits comes first, and the newest before the others. */
const inOrder = (questions: readonly InterestQuestion[]): InterestQuestion[] =>
  questions.toSorted((a, b) => Number(Boolean(a.answer)) - Number(Boolean(b.answer)) || b.at.localeCompare(a.at));

export function _ziAnswerBox(question: InterestQuestion): Html | '' {
  const { roomId, at, answer } = question;
  if (!roomId || !at) return '';
  const id = _ziAnswerKey(question);
  const placeholder = 'Your answer — publishes to their Rudi Zadu the moment you send it';
  return html`${textArea({ label: 'Your answer', bare: true, rows: 2, value: typed.get(id) ?? answer, input: call('_ziTyped', element), more: { id, placeholder } })}
    ${button({ label: answer ? 'Update answer' : 'Answer & publish', small: true, kind: 'line', press: call('_ziAnswer', roomId, at, element) })}`;
}

export function _ziTyped({ id, value }: HTMLTextAreaElement): void {
  typed.set(id, value);
}

export function _ziQuestionRow(question: InterestQuestion): Html {
  const { text, by, byName, label, about, type, at, answer, roomId } = question;
  const asker = by
    ? html`<button type="button" class="link" onclick="${call('_openEntityPage', 'contact', by)}">${byName}</button>`
    : html`<span>${byName}</span>`;
  const home = type ? on._reAboutHtml(type, about.replace(/^listing:/, ''), label) : label && html`<span>about ${label}</span>`;
  const mayEdit = roomId && at;
  const isOpen = !answer || typed.has(_ziAnswerKey(question));
  const edit = mayEdit && iconButton({ label: 'Edit the answer', icon: 'pencil', small: true, press: call('_ziAnswerEdit', element) });
  return html`<div class="zi-question"><p>“${text}”</p>
    <p class="sm muted">${asker} ${home} ${_cfavWhen(at)} ${answer ? pill('ANSWERED', 'green') : pill('WAITING', 'amber')}</p>
    ${answer && html`<div class="zi-answer"><p${attributes({ hidden: isOpen })}>${answer}</p>${edit}</div>`}
    ${mayEdit && html`<div${attributes({ 'data-zied': answer && '', hidden: !isOpen })}>${_ziAnswerBox(question)}</div>`}</div>`;
}

/** Opens the box of an answered question, which then stands for the answer, or closes it. */
export function _ziAnswerEdit(pencil: HTMLButtonElement): void {
  const line = pencil.parentElement;
  const box = line?.nextElementSibling;
  if (!(box instanceof HTMLElement) || box.dataset['zied'] === undefined) return;
  box.hidden = !box.hidden;
  line?.querySelector('p')?.toggleAttribute('hidden', !box.hidden);
  const field = box.querySelector('textarea');
  if (box.hidden || !field) return;
  field.focus();
  field.setSelectionRange(field.value.length, field.value.length);
}

export function _ziListingQuestionsHtml(answer: Interest): Html {
  const { questions } = answer;
  const none =
    'Nobody has asked about this home yet. When a buyer asks about it from inside their Rudi Zadu, it lands here — whichever zone they asked from — and stays marked until you answer it.';
  if (!questions.length) return empty({ text: none });
  const waiting = _ziWaiting(answer, true);
  return html`<p class="card-note">${waiting ? pill(`${waiting} waiting`, 'amber') : pill('all answered', 'green')} <span class="muted">${questions.length} asked about this home</span></p>
    ${inOrder(questions).map((one) => _ziQuestionRow({ ...one, label: one.zoneName }))}`;
}

export function _ziQuestionsHtml({ zones }: Interest): Html {
  const asked = zones.filter(({ questions }) => questions.length);
  if (!zones.length) return empty({ text: 'They have no Rudi Zadu yet. What they ask on one lands here.' });
  if (!asked.length) return empty({ text: 'They have asked nothing yet. What they ask on their Rudi Zadu lands here.' });
  return html`${asked.map(
    ({ id, name, questions }) =>
      html`${sectionHead({
        title: html`<button type="button" class="link" onclick="${call('_zvsZoneOpen', id)}">${name}</button>`,
        count: questions.length,
      })}${inOrder(questions).map(_ziQuestionRow)}`,
  )}`;
}

const drawn = (listing: boolean, answer: Interest): Html => (listing ? _ziListingQuestionsHtml(answer) : _ziQuestionsHtml(answer));

export async function _ziAnswer(roomId: string, at: string, pressed: HTMLButtonElement): Promise<void> {
  const host = pressed.closest<HTMLElement>('[data-zqhost]');
  const key = _ziAnswerKey({ roomId, at });
  const box = document.querySelector<HTMLTextAreaElement>(`#${CSS.escape(key)}`);
  // An empty box takes an answer back, and there is none yet.
  if (!box?.value.trim() && !pressed.closest('.zi-question')?.querySelector('.zi-answer')) {
    on.showToast({ kind: 'info', title: 'Write the answer first' });
    return box?.focus();
  }
  await on._saRiAnswer(roomId, at, pressed, key, () => {
    typed.delete(key);
    return host && _ziReload(host);
  });
}

/** Draws the card anew from what is stored now; what can't be read leaves it as it is. */
export async function _ziReload(host: HTMLElement): Promise<void> {
  const { zqid = '', zqlisting } = host.dataset;
  const listing = zqlisting === '1';
  const answer = await readInterest(listing, zqid);
  if (!answer) return;
  host.innerHTML = drawn(listing, answer).text;
  host.dataset['tabBadge'] = String(_ziWaiting(answer, listing));
  // The tabs stand above the cards.
  on._edTabBadges(host.closest(':has(.ed-page-tab)') ?? document);
}

registerSection({
  type: 'contact_zone_questions',
  label: 'Zone Questions',
  desc: 'On a buyer: everything asked from inside their Rudi Zadu. On a listing: everything anyone has asked about this home. Unanswered first, and answerable here',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 12, h: 4 },
  fits: ['contact', 'carried'],
  tables: ['prospect_room'],
  loadEntity: async (context) => ({ zq: await interestFor(context) }),
  renderEntity({ zq, type, id }) {
    if (!zq) return '';
    const { listing, d } = zq;
    const own = {
      'data-zqhost': '1',
      'data-zqtype': type,
      'data-zqid': id,
      'data-zqlisting': listing ? '1' : '0',
      'data-tab-badge': _ziWaiting(d, listing),
    };
    return html`<div${attributes(own)}>${drawn(listing, d)}</div>`;
  },
});
packCards.add('contact_zone_questions');
