// The hosts' page for the door: who is expected, who came, and what a host thinks of them. The link says whose marks these are.
import { html, type Html } from '#core/page/html.ts';
import { newId } from '#core/shared/records.ts';
import { holds } from '#core/shared/searched.ts';
import type { CheckinPage, CheckinPerson } from '../../shared/evening/hosted.ts';
import { ratingValues, ZV_RATE_LABEL } from '../../shared/evening/ratings.ts';
import type { GuestOperations } from '../../shared/function.ts';
import { keepDocument, keepPage, keptPage } from './kept-page.ts';
import { wearAccent } from './outside.ts';
import { type Mark, waitingMarks, withMarks } from './waiting-marks.ts';

type Operation = 'checkinGet' | 'checkinSave' | 'checkinWalkIn';
type Answer<Op extends Operation> = ({ ok: true } & GuestOperations[Op][1]) | { ok: false; error: string; isAway?: true };

const root = document.getElementById('checkin')!;
const functionUrl = document.querySelector<HTMLMetaElement>('meta[name="zv-fn"]')?.content ?? '';
const link = {
  eventToken: location.pathname.split('/').findLast(Boolean) ?? '',
  key: new URLSearchParams(location.search).get('key') ?? '',
};
const keptAt = `${link.eventToken} ${link.key}`;
let people: CheckinPerson[] = [];
/** Of the list as the service last gave it. */
let version = '';
let host = '';
let waiting = waitingMarks('');
/** What the host is writing about whom, until it is saved. */
const writing = new Map<string, string>();
/** Rises with each mark that arrives: a list that was asked for before one doesn't know of it. */
let marks = 0;
const readAgainMs = 10_000;
/** A weak connection may take a call and never answer it. */
const longestCallMs = 8000;
/** A button that is drawn anew under a finger loses the press: the list waits until it is lifted. */
let isPressed = false;
let isDue = false;
/** A phone tells of the press shortly after the finger. */
const liftedMs = 100;

async function ask<Op extends Operation>(operation: Op, sent: Omit<GuestOperations[Op][0], 'eventToken' | 'key'>): Promise<Answer<Op>> {
  try {
    const body = JSON.stringify({ ...link, ...sent });
    const asked = await fetch(`${functionUrl}/${operation}`, { method: 'POST', body, signal: AbortSignal.timeout(longestCallMs) });
    return (await asked.json()) as Answer<Op>;
  } catch {
    return { ok: false, error: 'There is no connection right now.', isAway: true };
  }
}

function personRow({ id, name, email, company, walkIn, attended, ratings, notes }: CheckinPerson): Html {
  const own = ratings.find(({ byName }) => byName === host)?.rating;
  const note = notes.find(({ byName }) => byName === host)?.text ?? '';
  const detail = [company, walkIn ? 'walked in' : ''].filter(Boolean).join(' · ');
  const afterMark = email.indexOf('@') + 1;
  return html`<div class="person" data-id="${id}">
    <div>
      <div class="who">${name || email}<small>${detail}</small><small>${email.slice(0, afterMark)}<wbr />${email.slice(afterMark)}</small></div>
      <button data-mark aria-pressed="${String(attended === true)}">${attended === true ? 'Here' : 'Check in'}</button>
    </div>
    <details>
      <summary>${own || note ? [ZV_RATE_LABEL[own ?? ''], note].filter(Boolean).join(' · ') : 'Rate or write a note'}</summary>
      <div class="choices">
        ${ratingValues.map((one) => html`<button data-rate="${one}" aria-pressed="${String(one === own)}">${ZV_RATE_LABEL[one]}</button>`)}
      </div>
      <textarea rows="2" maxlength="2000" aria-label="Note about ${name || email}" placeholder="What you talked about">${writing.get(id) ?? note}</textarea>
    </details>
  </div>`;
}

const noteOf = (id: string | undefined): HTMLTextAreaElement | null => root.querySelector(`.person[data-id="${id}"] textarea`);
const personOf = (place: EventTarget | null): string | undefined =>
  place instanceof HTMLTextAreaElement ? place.closest<HTMLElement>('.person')?.dataset['id'] : undefined;

function list(): void {
  isDue = isPressed;
  if (isDue) return;
  const writes = personOf(document.activeElement);
  const { selectionStart = 0, selectionEnd = 0 } = noteOf(writes) ?? {};
  const wanted = root.querySelector<HTMLInputElement>('[type=search]')?.value.trim().toLowerCase() ?? '';
  const all = withMarks(people, waiting.all, host);
  const shown = all.filter(({ name, email, company }) => holds(`${name} ${email} ${company}`, wanted));
  const open = [...root.querySelectorAll<HTMLElement>('.person:has(details[open])')].map(({ dataset }) => dataset['id']);
  root.querySelector('#people')!.innerHTML = shown.length
    ? html`${shown.map(personRow)}`.text
    : html`<p class="event-soft">Nobody here by that name.</p>`.text;
  for (const id of open) root.querySelector<HTMLDetailsElement>(`.person[data-id="${id}"] details`)?.setAttribute('open', '');
  // An answer that comes while the host writes takes neither the words nor the place in them.
  noteOf(writes)?.focus({ preventScroll: true });
  noteOf(writes)?.setSelectionRange(selectionStart, selectionEnd);
  root.querySelector('#count')!.textContent = `${all.filter(({ attended }) => attended === true).length} of ${all.length} are here`;
}

function say(fault: string): void {
  root.querySelector('.fault')!.textContent = fault;
}

function take(person: CheckinPerson): void {
  marks += 1;
  people = people.some(({ id }) => id === person.id) ? people.map((one) => (one.id === person.id ? person : one)) : [...people, person];
}

/** Sends what waits, as far as there is a connection. */
async function sendWaiting(): Promise<void> {
  const faults: string[] = [];
  for (let [mark] = waiting.all; mark; [mark] = waiting.all) {
    const answer = await (mark.operation === 'checkinSave' ? ask(mark.operation, mark.sent) : ask(mark.operation, mark.sent));
    if (!answer.ok && answer.isAway) {
      faults.push(`${answer.error} What you mark is kept on this phone, and goes out by itself.`);
      break;
    }
    waiting.settle();
    if (answer.ok) take(answer.person);
    else faults.push((mark.refused = answer.error));
  }
  say(faults.join(' '));
  list();
}

let sending: Promise<void> | undefined;
const deliver = (): Promise<void> => (sending ??= sendWaiting().finally(() => (sending = undefined)));

/** Shows at once what the host marked, and sends it. */
async function mark(one: Mark): Promise<void> {
  waiting.add(one);
  list();
  await deliver();
}

/** Other hosts stand at the door too, and guests register on their way. */
async function readAgain(): Promise<void> {
  if (document.hidden) return;
  if (waiting.all.length) await deliver();
  const before = marks;
  const page = await ask('checkinGet', { known: version });
  // A redraw under the host's thumbs would take the word that they are at.
  if (!page.ok || !page.people || marks !== before || personOf(document.activeElement)) return;
  version = page.version;
  keepPage(keptAt, page);
  if (JSON.stringify(page.people) === JSON.stringify(people)) return;
  people = page.people;
  list();
}

function draw({ title, when, accent, host: own, people: all = [], version: asRead }: CheckinPage): void {
  [people, host, version] = [all, own.name, asRead];
  waiting = waitingMarks(`check-in ${link.eventToken} ${own.id}`);
  document.title = `Check-in: ${title}`;
  wearAccent(accent);
  root.innerHTML = html`<h1>${title}</h1>
    <p class="event-soft">${when} · you mark as ${host} · <span id="count"></span></p>
    <input type="search" placeholder="Find a guest" aria-label="Find a guest" />
    <p class="fault" role="alert"></p>
    <div id="people"></div>
    <form>
      <h2>Somebody walked in</h2>
      <label>Name<input name="name" autocomplete="off" /></label>
      <label>Email<input name="email" type="email" autocomplete="off" /></label>
      <label>Company<input name="company" autocomplete="off" /></label>
      <fieldset>
        <legend>Your rating</legend>
        <div class="choices">
          ${ratingValues.map((one) => html`<button type="button" data-first="${one}" aria-pressed="false">${ZV_RATE_LABEL[one]}</button>`)}
        </div>
      </fieldset>
      <label>Note<textarea name="note" rows="2" maxlength="2000" placeholder="What you talked about"></textarea></label>
      <button class="main">Add and check in</button>
    </form>`.text;
  list();
  root.querySelector('[type=search]')!.addEventListener('input', list);
  root.addEventListener('click', ({ target }) => {
    const button = target instanceof HTMLButtonElement ? target : null;
    const id = button?.closest<HTMLElement>('.person')?.dataset['id'];
    if (!button || !id) return;
    const isOn = button.ariaPressed === 'true';
    const { rate } = button.dataset;
    void mark({ operation: 'checkinSave', sent: rate ? { id, rating: isOn ? '' : rate } : { id, attended: isOn ? null : true } });
  });
  root.addEventListener('input', ({ target }) => {
    const id = personOf(target);
    if (id) writing.set(id, (target as HTMLTextAreaElement).value);
  });
  root.addEventListener('focusout', async ({ target }) => {
    const id = personOf(target) ?? '';
    const note = writing.get(id);
    if (note === undefined) return;
    const written: Mark = { operation: 'checkinSave', sent: { id, note } };
    await mark(written);
    if (!written.refused && writing.get(id) === note) writing.delete(id);
  });
  const first = [...root.querySelectorAll<HTMLButtonElement>('[data-first]')];
  const rate = (pressed?: HTMLButtonElement): void => {
    for (const one of first) one.ariaPressed = String(one === pressed && one.ariaPressed !== 'true');
  };
  for (const one of first) one.addEventListener('click', () => rate(one));
  root.querySelector('form')!.addEventListener('submit', async (event) => {
    event.preventDefault();
    const form = event.currentTarget as HTMLFormElement;
    const typed = new FormData(form);
    const of = (name: string): string => String(typed.get(name) ?? '');
    const rating = first.find(({ ariaPressed }) => ariaPressed === 'true')?.dataset['first'] ?? '';
    const [name, email] = [of('name').trim(), of('email')];
    if (!name && !email) return say('Enter a name.');
    const sent = { entry: newId('', 8), name, email, company: of('company'), rating, note: of('note') };
    const added: Mark = { operation: 'checkinWalkIn', sent };
    const button = form.querySelector<HTMLButtonElement>('.main')!;
    button.disabled = true;
    await mark(added);
    button.disabled = false;
    if (added.refused) return;
    form.reset();
    rate();
  });
  root.addEventListener('pointerdown', () => (isPressed = true));
  const lifted = (): void => {
    isPressed = false;
    if (isDue) list();
  };
  for (const end of ['pointerup', 'pointercancel']) addEventListener(end, () => setTimeout(lifted, liftedMs));
  setInterval(() => void readAgain(), readAgainMs);
  document.addEventListener('visibilitychange', () => void readAgain());
  addEventListener('online', () => void readAgain());
  void deliver();
}

async function open(): Promise<void> {
  const answer = await ask('checkinGet', {});
  if (answer.ok) {
    keepPage(keptAt, answer);
    void keepDocument();
    return draw(answer);
  }
  const kept = answer.isAway && keptPage(keptAt);
  if (kept) draw(kept);
  else root.innerHTML = html`<h1>Check-in</h1><p role="alert">${answer.error}</p>`.text;
}
void open();
