// The page on which one person rates the homes of their day, on a phone and often with a poor connection: what they said is
// kept there until the service has it.
import { html, trusted, type Html } from '#core/page/html.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { telOf } from '#book/records/shared/phone-number.ts';
import { dayLabel, hm } from '../../shared/day-mails.ts';
import { guestKey, isGuest, previewKey, type PublishedStop, type Rating, type RatingPage } from '../../shared/rating-page.ts';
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
      ${[town, [price, facts].filter(Boolean).join(' · '), address && headline !== facts && headline, sub, blurb].map((line) => line && html`<p>${line}</p>`)}
    </div>
    ${questions.map((question) => choice(id, question, own, closed))}
    <label class="zr-words">Anything else?<textarea name="${id}|" rows="2"${off}>${own.note}</textarea></label>
    <p class="state" role="status">${Object.keys(own.answers).length ? 'Saved' : ''}</p>
  </article>`;
}

/** The page under another key of the same day. */
function linkOf(person: string): string {
  const link = new URL(location.href);
  link.searchParams.set('p', person);
  return link.href;
}

/** What a visiting agent hands to the buyers they bring. */
const handOut = (): Html => html`<section class="hand-out">
  <h2>For your buyers</h2>
  <p>Send them this link. Each rates the home under a name of their own.</p>
  <p><a href="${linkOf(guestKey)}">${linkOf(guestKey)}</a></p>
  <button type="button" id="copy">Copy the link</button>
</section>`;

const nameField = (name: string): Html =>
  html`<label class="zr-words" id="own-name">Your name<input value="${name}" autocomplete="name" maxlength="90" /></label>`;

function draw(day: RatingPage): void {
  const { agent, closed, person, who, hosts } = day;
  const firstName = firstNameOf(who);
  const lead =
    person === previewKey
      ? 'This is what your buyers see. Nothing you choose here is kept.'
      : hosts
        ? 'Here is the home, and whom to call about it.'
        : closed
          ? 'This day is closed to new answers. Here is what you said.'
          : isGuest(person)
            ? 'Tell us what you think of the home. Your answers go to the agent who lists it, and who sells it may read them without your name.'
            : 'Tell us what you think of each home as you see it. Who sells it, and others who look at it, may read your answers without your name.';
  root.innerHTML = html`<header>
      <p class="zr-when">${dayLabel(day.date)}</p>
      <h1>${[day.stops.length > 1 ? 'Your homes' : 'Your showing', firstName].filter(Boolean).join(', ')}</h1>
      <p>${lead}</p>
      ${isGuest(person) && !closed && nameField(who)}
    </header>
    ${hosts && !closed && handOut()}
    <main>${day.stops.map((stop, at) => home(stop, at, day))}</main>
    <footer>
      ${agent.photo && html`<img src="${agent.photo}" alt="" />`}
      <div>
        <strong>${agent.name}</strong>
        <p>${[agent.title, agent.firm].filter(Boolean).join(', ')}</p>
        ${agent.phone && html`<a href="${telOf(agent.phone)}">${agent.phone}</a>`} ${agent.email && html`<a href="mailto:${agent.email}">${agent.email}</a>`}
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

const ownName = (): HTMLInputElement | null => root.querySelector('#own-name input');
const named = (): { name?: string } => (ownName() ? { name: ownName()!.value.trim() } : {});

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
      const body = JSON.stringify({ zevir, person, ...named(), ...rating });
      // A weak connection may take a request and never answer it.
      const answer = await fetch(`${service}/rate`, { method: 'POST', body, signal: AbortSignal.timeout(30_000) })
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
    // A name goes along with each home that was rated.
    const cards = card ? [card] : [...root.querySelectorAll<HTMLElement>('[data-stop]:has(:checked)')];
    for (const rating of cards.map(read)) {
      waiting.set(rating.stop, rating);
      say(rating.stop, 'Saving…');
    }
    store();
    clearTimeout(pause);
    pause = setTimeout(() => void send(), 500);
  }
  root.addEventListener('input', changed);
  addEventListener('online', () => void send());
  setInterval(() => waiting.size && void send(), retryMs);
  document.addEventListener('visibilitychange', async () => {
    // Nothing that is being said may be lost by it.
    if (document.visibilityState === 'visible' && !waiting.size && (await isChanged()) && !waiting.size) location.reload();
  });
  if (waiting.size) void send();
}

/** What a page says of its day, without what this person said there. */
const daySaid = (text: string): string => JSON.stringify({ ...(JSON.parse(text) as RatingPage), said: {} });

/** Whether the day was published anew since this page was loaded, which a phone may hold open all day. */
async function isChanged(): Promise<boolean> {
  const read = (root: Document): string => root.getElementById('showing-day')?.textContent ?? '';
  const answer = await fetch(location.href).catch(() => undefined);
  const now = answer?.ok ? read(new DOMParser().parseFromString(await answer.text(), 'text/html')) : '';
  return now !== '' && daySaid(now) !== daySaid(read(document));
}

function stored(place: string): { [stop: string]: Rating } {
  try {
    return JSON.parse(localStorage.getItem(place) ?? '{}') as { [stop: string]: Rating };
  } catch {
    return {};
  }
}

/** A guest's own key on this device, under which their answers come back to them. */
function guestOf(zevir: string): string {
  const place = `zevir ${zevir} guest`;
  const made = `${guestKey}-${[...crypto.getRandomValues(new Uint8Array(8))].map((byte) => byte.toString(16).padStart(2, '0')).join('')}`;
  try {
    const known = localStorage.getItem(place) ?? made;
    localStorage.setItem(place, known);
    return known;
  } catch {
    return made;
  }
}

if (page?.person === guestKey) location.replace(linkOf(guestOf(page.zevir)));
else if (page) {
  const isPreview = page.person === previewKey;
  if (!isPreview && !page.closed) Object.assign(page.said, stored(`zevir ${page.zevir} ${page.person}`));
  draw(page);
  if (!isPreview && !page.closed) keepAnswers(page);
  root.querySelector('#copy')?.addEventListener('click', ({ currentTarget }) => {
    void navigator.clipboard.writeText(linkOf(guestKey)).then(() => ((currentTarget as HTMLElement).textContent = 'Copied'));
  });
}
