/** What the people of a day said of each home, and the two ways to pass it on. */
import { ask } from '#core/page/ask.ts';
import { say } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, sectionHead } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { answerColour } from '#packs/homes/shared/answer-colours.ts';
import type { Advice, AskedQuestion, FeedbackOfDay, SaidRow, StopFeedback } from '../../shared/day-feedback.ts';
import { dayLabel } from '../../shared/day-mails.ts';
import { feedbackOut, feedbackPreview, summaryOut, summaryPreview } from '../../shared/showing-day.ts';
import { _sdPeopleList, _sdRec } from './hand.ts';

/** What the card shows: one day, or what one buyer said on all of theirs. */
export interface SdFeedback {
  forContact?: boolean;
  days: FeedbackOfDay[];
  advice: Advice[];
}

const bandOf = (score: number): string => answerColour(score >= 67 ? 0 : score >= 40 ? 1 : 2);

export function _sdFbScoreHtml(score: number | null, small = false): Html {
  if (score === null) return html``;
  const colour = bandOf(score);
  const says = 'Best answer 1, worst 0, averaged over everyone and every rated question';
  return html`<span class="${small ? 'sd-score sm' : 'sd-score'}" title="${says}"><i style="background:${colour}"></i><b class="num" style="color:oklch(from ${colour} var(--ink-l) calc(c * var(--ink-c)) h)">${score}</b></span>`;
}

function answerHtml({ key, label, kind, options = [], max = 5 }: AskedQuestion, answer: string): Html {
  const colour = kind === 'chips' ? answerColour(options.indexOf(answer)) : 'var(--accent)';
  return html`<span class="sd-answer" title="${label || key}"><i style="background:${colour}"></i>${answer}${kind === 'scale' && html`<span class="muted">/${max}</span>`}</span>`;
}

export function _sdFbPersonHtml({ questions }: Pick<StopFeedback, 'questions'>, { who, role, answers, note }: SaidRow): Html {
  const given = questions.filter(({ key, kind }) => kind !== 'text' && answers[key]);
  const words = questions.filter(({ key, kind }) => kind === 'text' && answers[key]).map(({ key }) => answers[key]);
  return html`<div class="sd-said"><b>${who || 'A buyer'}</b>${role === 'agent' && html` <span class="grade">agent</span>`}
    ${given.length ? given.map((question) => answerHtml(question, answers[question.key]!)) : html`<span class="muted">no ratings</span>`}
    ${[...words, note].map((line) => line && html`<p>“${line}”</p>`)}</div>`;
}

type Look = readonly [ink: string, ground: string, label: string];
export const _SDADV: { readonly [Kind in Advice['kind']]: Look } = {
  favorite: ['var(--green)', 'var(--green-dim)', 'A favorite'],
  worst: ['var(--red)', 'var(--red-dim)', 'Ran worst'],
  split: ['var(--amber)', 'var(--amber-dim)', 'They differ'],
  quiet: ['var(--muted)', 'var(--surface2)', 'No word yet'],
};

export function _sdAdviceHtml(rows: readonly Advice[] = []): Html {
  if (!rows.length) return html``;
  const one = ({ kind, text }: Advice): Html => {
    const [ink, ground, label] = _SDADV[kind] ?? _SDADV.quiet;
    return html`<p class="sd-line"><span class="sd-advice" style="color:${ink};background:${ground}">${label}</span> ${text}</p>`;
  };
  return html`${sectionHead({ title: 'What this is telling you' })}${rows.map(one)}`;
}

function stopHtml(stop: StopFeedback): Html {
  const { label, listingId, listingType, score, byField, said } = stop;
  const title = listingId ? button({ label, small: true, press: call('_openEntityPage', listingType, listingId) }) : label;
  return html`${sectionHead({ title: html`${title} ${_sdFbScoreHtml(score)}` })}
    ${said.length ? html`${on._lfbTiles(byField)}${said.map((row) => _sdFbPersonHtml(stop, row))}` : html`<p class="sd-line muted">Nobody has rated this home yet.</p>`}`;
}

export function _sdFbHtml(days: readonly FeedbackOfDay[]): Html {
  const stops = days.flatMap((day) => day.stops);
  if (stops.some(({ said }) => said.length)) return html`${stops.map(stopHtml)}`;
  return empty({ text: 'What they say on the Vozi Zevir shows here, home by home.' });
}

/** What one buyer said, day by day. */
export function _sdFbContactHtml(days: readonly FeedbackOfDay[]): Html {
  return html`${days.map(
    ({ id, name, date, stops }) =>
      html`${sectionHead({ title: button({ label: name || 'A showing day', small: true, press: call('_openEntityPage', 'showing_day', id) }), actions: html`<span class="muted">${dayLabel(date)}</span>` })}
      ${stops.map((stop) => html`<p class="sd-line sd-home">${stop.label} ${_sdFbScoreHtml(stop.score, true)}</p>${stop.said.map((row) => _sdFbPersonHtml(stop, row))}`)}`,
  )}`;
}

export function feedbackHtml(id: string, { forContact, days, advice }: SdFeedback): Html {
  if (forContact) return html`${days.length > 0 && html`<div id="sdFbWrap">${_sdFbContactHtml(days)}</div>`}`;
  return html`<div id="sdOut" class="sd-acts">
      ${button({ label: 'Send each listing agent their feedback', small: true, press: call('_sdFeedbackOut', id, element) })}
      ${button({ label: 'Send the buyers their day summary', small: true, press: call('_sdSummaryOut', id, element) })}</div>
    <div class="sd-says"><p id="sdOutMsg" role="status">${told.id === id && told.words}</p></div>
    ${_sdAdviceHtml(advice)}<div id="sdFbWrap">${_sdFbHtml(days)}</div>`;
}

/** How the last sending went, by its day: the mails that go out have the card drawn anew. */
let told = { id: '', words: '' };
function tell(id: string, words: string): void {
  told = { id, words };
  say('sdOutMsg', words);
}

/** Asks before anything is sent, and tells how it went; the words are those of whom it goes to. */
async function sendOut(
  id: string,
  pressed: HTMLButtonElement,
  one: 'agent' | 'buyer',
  send: () => Promise<Sent | undefined>,
): Promise<void> {
  pressed.disabled = true;
  try {
    const answer = await send();
    if (!answer) return;
    if (!answer.ok) return tell(id, answer.error || 'could not send');
    const { sent, failed = [], note = '' } = answer;
    const to = `Sent to ${counted(sent, one)}`;
    const msg = failed.length ? `${failed.length} could not be sent` : note || undefined;
    const [kind, none] = failed.length ? (['error', 'Not sent'] as const) : (['info', 'Nothing to send'] as const);
    showToast({ kind: sent ? 'success' : kind, title: sent ? to : none, msg });
    // Who was not reached, and why, is read when the toast has gone.
    tell(id, [sent && `${to}.`, ...failed, note].filter(Boolean).join(' '));
  } finally {
    pressed.disabled = false;
  }
}
type Sent = Awaited<ReturnType<typeof ask<{ recordId: string }, NonNullable<typeof feedbackOut.answer>>>>;

export function _sdFeedbackOut(recordId: string, pressed: HTMLButtonElement): Promise<void> {
  return sendOut(recordId, pressed, 'agent', async () => {
    const preview = await ask(feedbackPreview, { recordId, preview: true });
    if (!preview.ok) return void tell(recordId, preview.error || 'could not read the day');
    const fresh = preview.agents.filter((agent) => agent.fresh);
    if (!fresh.length) {
      const none = 'No other agent’s listings on this day, or nobody has rated one yet.';
      return void tell(recordId, preview.agents.length ? 'Every listing agent already has the latest.' : none);
    }
    const lines = fresh.map(({ name, email, homes }) => `• ${name} (${email}) — ${homes.join(', ')}`);
    const only = 'Each gets only their own homes. No buyer names are shared.';
    if (!(await showConfirm(`Send feedback to ${counted(fresh.length, 'agent')}?`, [lines.join('\n'), only], 'Send'))) return undefined;
    tell(recordId, 'Sending…');
    return ask(feedbackOut, { recordId });
  });
}

export function _sdSummaryOut(recordId: string, pressed: HTMLButtonElement): Promise<void> {
  return sendOut(recordId, pressed, 'buyer', async () => {
    const preview = await ask(summaryPreview, { recordId, preview: true });
    if (!preview.ok) return void tell(recordId, preview.error || 'could not read the day');
    if (!preview.rated) return void tell(recordId, 'Nobody has rated a stop on this day yet.');
    const fresh = preview.people.filter((person) => person.fresh);
    if (!fresh.length) {
      const none = 'Nobody with an email address is on this day yet.';
      return void tell(recordId, preview.people.length ? 'Everybody already has the latest.' : none);
    }
    const lines = fresh.map(({ name, email, zone }) => `• ${name} (${email})${zone ? '' : ' — no published Rudi Zadu'}`);
    const rest = fresh.every(({ zone }) => zone)
      ? ', and the way back into their Rudi Zadu.'
      : ', and the four Rudi Zadu boxes are left out for anyone without a published zone.';
    const each = `Each gets the recap, every home with their own ratings and words${rest}`;
    const left = _sdRec?.id === recordId ? _sdPeopleList.filter(({ email }) => !email).map(({ name }) => name) : [];
    const unreached = left.length > 0 && `No email address on file: ${left.join(', ')}.`;
    const question = `Send the day summary to ${counted(fresh.length, 'buyer')}?`;
    if (!(await showConfirm(question, [lines.join('\n'), each, unreached || undefined], 'Send'))) return undefined;
    tell(recordId, 'Sending…');
    return ask(summaryOut, { recordId });
  });
}
