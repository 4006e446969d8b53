// The page on which one person rates the homes of their day, on a phone and often with a poor connection: what they said is
// kept there until the service has it.
import { html, trusted, type Html } from '#core/page/html.ts';
import { dayLabel, hm } from '../../shared/day-mails.ts';
import { previewKey, type PublishedStop, type Rating, type RatingPage } from '../../shared/rating-page.ts';
import type { Question } from '../../shared/showing-day.ts';
import './zevir.css';

const retryMs = 15_000;
const root = document.getElementById('day')!;
const page = JSON.parse(document.getElementById('showing-day')?.textContent ?? 'null') as RatingPage | null;
const service = document.querySelector<HTMLMetaElement>('meta[name="zv-fn"]')?.content ?? '';

type Said = Omit<Rating, 'stop'>;

function choice(stop: string, { key, label, kind, options = [], max = 5 }: Question, { answers }: Said, isClosed: boolean): Html {
  const name = `${stop}|${key}`;
  const off = isClosed ? trusted(' disabled') : '';
  if (kind === 'text')
    return html`<label class="zr-words">${label}<textarea name="${name}" rows="2"${off}>${answers[key] ?? ''}</textarea></label>`;
  const values = kind === 'scale' ? Array.from({ length: max }, (_, at) => ({ v: at + 1, l: String(at + 1) })) : options;
  return html`<fieldset class="${kind}"${off}>
    <legend>${label}</legend>
    ${values.map(({ v, l }) => {
      const isChosen = answers[key] === v ? trusted(' checked') : '';
      return html`<label><input type="radio" name="${name}" value="${v}"${isChosen} /><span>${l}</span></label>`;
    })}
  </fieldset>`;
}

function home(stop: PublishedStop, at: number, { questions, said, closed }: RatingPage): Html {
  const { id, address, town, headline, blurb, sub, price, facts, photo, mins } = stop;
  const own = said[id] ?? { answers: {}, note: '' };
  const off = closed ? trusted(' disabled') : '';
  return html`<article data-stop="${id}" aria-labelledby="home-${at}">
    ${photo ? html`<img src="${photo}" alt="" />` : html`<div class="no-photo" aria-hidden="true">${at + 1}</div>`}
    <div class="facts">
      <p class="zr-when">${stop.at ? `${hm(stop.at)} · ` : ''}${mins} minutes</p>
      <h2 id="home-${at}">${address || headline || 'A home'}</h2>
      ${[town, [price, facts].filter(Boolean).join(' · '), address && headline, sub, blurb].map((line) => line && html`<p>${line}</p>`)}
    </div>
    ${questions.map((question) => choice(id, question, own, closed))}
    <label class="zr-words">Anything else?<textarea name="${id}|" rows="2"${off}>${own.note}</textarea></label>
    <p class="state" role="status">${Object.keys(own.answers).length ? 'Saved' : ''}</p>
  </article>`;
}

function draw(day: RatingPage): void {
  const { agent, closed, person, who } = day;
  const firstName = who.split(' ')[0];
  const lead =
    person === previewKey
      ? 'This is what your buyers see. Nothing you choose here is kept.'
      : closed
        ? 'This day is closed to new answers. Here is what you said.'
        : 'Tell us what you think of each home as you see it. Only your agent reads your answers.';
  root.innerHTML = html`<header>
      <p class="zr-when">${dayLabel(day.date)}</p>
      <h1>${firstName ? `Your homes, ${firstName}` : 'Your homes'}</h1>
      <p>${lead}</p>
    </header>
    <main>${day.stops.map((stop, at) => home(stop, at, day))}</main>
    <footer>
      ${agent.photo && html`<img src="${agent.photo}" alt="" />`}
      <div>
        <strong>${agent.name}</strong>
        <p>${[agent.title, agent.firm].filter(Boolean).join(', ')}</p>
        ${agent.phone && html`<a href="tel:${agent.phone}">${agent.phone}</a>`} ${agent.email && html`<a href="mailto:${agent.email}">${agent.email}</a>`}
      </div>
    </footer>`.text;
}

/** Reads one home's answers from its card. */
function read(card: HTMLElement): Rating {
  const rating: Rating = { stop: card.dataset['stop'] ?? '', answers: {}, note: '' };
  for (const field of card.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input:checked, textarea')) {
    const key = field.name.slice(rating.stop.length + 1);
    const isScale = field.closest('.scale') !== null;
    if (key) rating.answers[key] = isScale ? Number(field.value) : field.value;
    else rating.note = field.value;
  }
  return rating;
}

function keepAnswers({ zevir, person }: RatingPage): void {
  const place = `zevir ${zevir} ${person}`;
  const waiting = new Map(Object.entries(stored(place)));
  const store = (): void => {
    try {
      if (waiting.size) localStorage.setItem(place, JSON.stringify(Object.fromEntries(waiting)));
      else localStorage.removeItem(place);
    } catch {
      // A private window keeps nothing; the answers still leave from here.
    }
  };
  const say = (stop: string, text: string): void => {
    const state = root.querySelector(`[data-stop="${CSS.escape(stop)}"] .state`);
    if (state) state.textContent = text;
  };

  let sending = false;
  async function send(): Promise<void> {
    if (sending) return;
    sending = true;
    for (const [stop, rating] of waiting) {
      const answer = await fetch(`${service}/rate`, { method: 'POST', body: JSON.stringify({ zevir, person, ...rating }) })
        // A service in trouble is asked again; a refusal stands.
        .then((asked) =>
          asked.status < 500 && asked.status !== 429 ? (asked.json() as Promise<{ ok: boolean; error?: string }>) : undefined,
        )
        .catch(() => undefined);
      if (!answer) {
        say(stop, 'No connection. Your answers are kept on this phone and sent later.');
        break;
      }
      // What was changed meanwhile goes out next.
      const isLatest = waiting.get(stop) === rating;
      if (isLatest) waiting.delete(stop);
      if (isLatest || !answer.ok) say(stop, answer.ok ? 'Saved' : (answer.error ?? 'This was not saved.'));
      store();
    }
    sending = false;
  }

  let pause: ReturnType<typeof setTimeout> | undefined;
  function changed({ target }: Event): void {
    const card = (target as HTMLElement).closest<HTMLElement>('[data-stop]');
    if (!card) return;
    const rating = read(card);
    waiting.set(rating.stop, rating);
    store();
    say(rating.stop, 'Saving…');
    clearTimeout(pause);
    pause = setTimeout(() => void send(), 500);
  }
  root.addEventListener('input', changed);
  addEventListener('online', () => void send());
  setInterval(() => waiting.size && void send(), retryMs);
  if (waiting.size) void send();
}

function stored(place: string): { [stop: string]: Rating } {
  try {
    return JSON.parse(localStorage.getItem(place) ?? '{}') as { [stop: string]: Rating };
  } catch {
    return {};
  }
}

if (page) {
  const isPreview = page.person === previewKey;
  if (!isPreview) Object.assign(page.said, stored(`zevir ${page.zevir} ${page.person}`));
  draw(page);
  if (!isPreview && !page.closed) keepAnswers(page);
}
