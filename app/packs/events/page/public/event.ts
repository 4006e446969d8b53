// The registration page of an event, as its guests see it. The service writes the event into the document, so it stands at once.
import { atWork } from '#core/page/at-work.ts';
import { html, type Html } from '#core/page/html.ts';
import type { GuestOperations, GuestPage } from '../../shared/function.ts';
import { pageLook, pageMain } from '../blocks/page.ts';
import { registrationForm } from '../blocks/form.ts';
import { joinButton, richText, tick } from '../blocks/render.ts';
import { keepTyped } from './kept-form.ts';
import './event.css';

const root = document.getElementById('event')!;
const page = JSON.parse(document.getElementById('event-page')?.textContent ?? 'null') as GuestPage | null;
const functionUrl = document.querySelector<HTMLMetaElement>('meta[name="zv-fn"]')?.content ?? '';
const query = new URLSearchParams(location.search);

/** A weak connection may take a request and never answer it. A second one for the same guest changes nothing. */
const longestMs = 30_000;

type Answer<Op extends keyof GuestOperations> = ({ ok: true } & GuestOperations[Op][1]) | { ok: false; error: string; field?: string };

async function ask<Op extends keyof GuestOperations>(operation: Op, sent: GuestOperations[Op][0]): Promise<Answer<Op>> {
  try {
    const asked = await fetch(`${functionUrl}/${operation}`, {
      method: 'POST',
      body: JSON.stringify(sent),
      signal: AbortSignal.timeout(longestMs),
    });
    return (await asked.json()) as Answer<Op>;
  } catch {
    return { ok: false, error: 'This did not go through. Check your connection, and try again.' };
  }
}

function say(heading: string, ...lines: (string | Html)[]): void {
  const card = document.getElementById('card')!;
  card.innerHTML =
    html`<div role="status" tabindex="-1"><h2>${heading}</h2>${lines.map((line) => (typeof line === 'string' ? html`<p>${line}</p>` : line))}</div>`.text;
  card.querySelector<HTMLElement>('[role=status]')?.focus();
}

async function register(given: HTMLFormElement, event: GuestPage): Promise<void> {
  const [button, fault] = [given.querySelector('button')!, given.querySelector<HTMLElement>('.fault')!];
  const typed = [...new FormData(given)].map(([key, value]) => [key, String(value)] as const);
  const of = (key: string): string => typed.find(([name]) => name === key)?.[1] ?? '';
  const [name, email, company] = [of('name'), of('email'), of('company')];
  const answers = {
    name,
    full_name: name,
    email,
    email_address: email,
    company,
    ...Object.fromEntries(typed.flatMap(([key, value]) => (key.startsWith('answer.') ? [[key.slice(7), value]] : []))),
  };
  const rest = atWork(button, 'Sending…');
  fault.textContent = '';
  const sent = {
    eventToken: event.eventToken,
    name,
    email,
    company,
    answers,
    ref: query.get('ref') ?? '',
  };
  const answer = await ask('register', sent);
  rest();
  if (!answer.ok) return void (fault.textContent = answer.error);
  if (event.walkIn) {
    say('Welcome', 'Have a look around.');
    // The next visitor finds an empty form.
    return void setTimeout(() => location.reload(), 4000);
  }
  const closing = event.blocks.find((block) => block.kind === 'closing' && block.on);
  const mailed = answer.mailed
    ? `A confirmation is on its way to ${email}.`
    : 'We could not send you an email, but your host has your name.';
  if (answer.status === 'waitlist') return say('You’re on the waiting list', `You are number ${answer.position}.`, mailed);
  const words = closing?.kind === 'closing' && closing.text ? [richText(closing.text)] : [];
  const join = answer.joinUrl ? [joinButton(event.brand, answer.joinUrl)] : [];
  say(closing?.title || 'You’re registered', ...words, ...join, mailed);
}

function offerToCancel({ eventToken }: GuestPage, id: string, key: string): void {
  const card = document.getElementById('card')!;
  card.innerHTML = html`<form id="cancel">
    <h2>Cancel your registration?</h2>
    <p>Your place goes to somebody else, and you get no more reminders.</p>
    <p class="fault" role="alert"></p>
    <button>Cancel my registration</button>
  </form>`.text;
  // On a phone it stands far below the event's own words.
  card.scrollIntoView({ block: 'center' });
  card.addEventListener('submit', async (event) => {
    event.preventDefault();
    const rest = atWork(card.querySelector('button'), 'Sending…');
    const answer = await ask('cancel', { eventToken, id, key });
    rest();
    if (!answer.ok) return void (card.querySelector('.fault')!.textContent = answer.error);
    say('Your registration is cancelled', 'Thank you for telling us.');
    // Loaded again, the page would ask once more, as if nothing had come of it.
    history.replaceState(null, '', location.pathname);
  });
}

function draw(event: GuestPage): void {
  document.title = event.title;
  for (const [property, given] of Object.entries(pageLook(event.brand))) document.documentElement.style.setProperty(property, given);
  if (event.background) document.body.style.backgroundImage = `url(${JSON.stringify(event.background)})`;
  root.innerHTML = pageMain(event, registrationForm({ ...event, atDoor: query.has('door') })).text;
  tick(root);
  if (root.querySelector('.cd')) setInterval(() => tick(root), 20_000);
}

if (page) {
  draw(page);
  const [cancelled, key] = [query.get('cancel'), query.get('key')];
  if (cancelled && key) offerToCancel(page, cancelled, key);
  const form = document.querySelector<HTMLFormElement>('#register');
  form?.addEventListener('submit', (event) => {
    event.preventDefault();
    void register(form, page);
  });
  // At the door one visitor follows another.
  if (form && !page.walkIn) keepTyped(form, `event ${page.eventToken}`);
  void ask('view', { eventToken: page.eventToken, ref: query.get('ref') ?? '' });
}
