// How it was: four questions to a guest who came, under a link of their own.
import { atWork } from '#core/page/at-work.ts';
import { html } from '#core/page/html.ts';
import { againWords, type FeedbackAnswer } from '../../shared/evening/feedback.ts';
import { keepTyped } from '../public/kept-form.ts';
import { wearAccent } from './outside.ts';

type Said = Pick<FeedbackAnswer, 'rating' | 'again' | 'question' | 'comment'>;
type Page = { ok: true; title: string; when: string; accent: string; name: string } & Said;

const root = document.getElementById('feedback')!;
const metaOf = (name: string): string => document.querySelector<HTMLMetaElement>(`meta[name="${name}"]`)?.content ?? '';
const query = new URLSearchParams(location.search);
const [e, r] = [query.get('e') ?? '', query.get('r') ?? ''];

/** A weak connection may take a request and never answer it. */
const longestMs = 30_000;

async function ask<Answer>(url: string, init?: RequestInit): Promise<Answer | { ok: false; error: string }> {
  try {
    return (await (await fetch(url, { ...init, signal: AbortSignal.timeout(longestMs) })).json()) as Answer;
  } catch {
    return { ok: false, error: 'This did not go through. Check your connection, and try again.' };
  }
}

function choices(name: string, given: readonly [value: string, words: string][], chosen: string): ReturnType<typeof html> {
  // The form holds the choice as it holds what is typed.
  return html`<div class="choices" data-choice="${name}">
    <input type="hidden" name="${name}" value="${chosen}" />
    ${given.map(([value, words]) => html`<button type="button" value="${value}" aria-pressed="${String(value === chosen)}">${words}</button>`)}
  </div>`;
}

function draw({ title, when, name, rating, again, question, comment }: Page): void {
  const stars = [1, 2, 3, 4, 5].map((one) => [String(one), String(one)] as [string, string]);
  root.innerHTML = html`<form>
    <h1>How was it?</h1>
    <p class="event-soft">${[title, name, when].filter(Boolean).join(' · ')}</p>
    <fieldset>
      <legend>Your rating, from 1 to 5</legend>
      ${choices('rating', stars, rating ? String(rating) : '')}
    </fieldset>
    <fieldset>
      <legend>Would you come again?</legend>
      ${choices('again', Object.entries(againWords), again)}
    </fieldset>
    <label>A question you did not get to ask<textarea name="question" rows="3" maxlength="1500">${question}</textarea></label>
    <label>What you would change<textarea name="comment" rows="3" maxlength="1500">${comment}</textarea></label>
    <p class="fault" role="alert"></p>
    <button class="main">Send</button>
  </form>`.text;
  root.addEventListener('click', ({ target }) => {
    const pressed = target instanceof HTMLButtonElement ? target : null;
    const held = pressed?.closest('[data-choice]')?.querySelector('input');
    if (!pressed || !held) return;
    held.value = held.value === pressed.value ? '' : pressed.value;
    showChosen();
  });
  const form = root.querySelector('form')!;
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    void send(form);
  });
  keepTyped(form, `feedback ${e} ${r}`);
  showChosen();
}

function showChosen(): void {
  for (const held of root.querySelectorAll<HTMLInputElement>('[data-choice] > input'))
    for (const one of held.parentElement!.querySelectorAll('button')) one.ariaPressed = String(one.value === held.value);
}

async function send(form: HTMLFormElement): Promise<void> {
  const typed = Object.fromEntries(new FormData(form));
  const said = { ...typed, rating: Number(typed['rating']) };
  const rest = atWork(form.querySelector<HTMLButtonElement>('.main'), 'Sending…');
  const answer = await ask<{ ok: true }>(metaOf('zv-submit'), { method: 'POST', body: JSON.stringify({ e, r, ...said }) });
  rest();
  if (!answer.ok) form.querySelector('.fault')!.textContent = answer.error;
  else root.innerHTML = html`<h1 role="status">Thank you</h1><p class="event-soft">Your host reads every answer.</p>`.text;
}

void ask<Page>(`${metaOf('zv-get')}?${new URLSearchParams({ e, r })}`).then((page) => {
  if (!page.ok) return void (root.innerHTML = html`<h1>How was it?</h1><p role="alert">${page.error}</p>`.text);
  wearAccent(page.accent);
  draw(page);
});
