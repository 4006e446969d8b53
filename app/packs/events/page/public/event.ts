// The registration page of an event, as its guests see it. The service writes the event into the document, so it stands at once.
import { html, trusted, type Html } from '#core/page/html.ts';
import type { GuestOperations, GuestPage } from '../../shared/function.ts';
import type { FormField } from '../../shared/page-design.ts';
import { render } from '../blocks/render.ts';
import './event.css';

const root = document.getElementById('event')!;
const page = JSON.parse(document.getElementById('event-page')?.textContent ?? 'null') as GuestPage | null;
const functionUrl = document.querySelector<HTMLMetaElement>('meta[name="zv-fn"]')?.content ?? '';
const query = new URLSearchParams(location.search);

type Answer<Op extends keyof GuestOperations> = ({ ok: true } & GuestOperations[Op][1]) | { ok: false; error: string; field?: string };

async function ask<Op extends keyof GuestOperations>(operation: Op, sent: GuestOperations[Op][0]): Promise<Answer<Op>> {
  try {
    const asked = await fetch(`${functionUrl}/${operation}`, { method: 'POST', body: JSON.stringify(sent) });
    return (await asked.json()) as Answer<Op>;
  } catch {
    return { ok: false, error: 'This did not go through. Check your connection, and try again.' };
  }
}

function question({ key, label, type, required, options = [] }: FormField): Html {
  const must = required ? trusted(' required') : '';
  const name = `answer.${key}`;
  if (type === 'checkbox') return html`<label class="tick"><input type="checkbox" name="${name}" value="Yes"${must} /> ${label}</label>`;
  const box =
    type === 'textarea'
      ? html`<textarea name="${name}" rows="3"${must}></textarea>`
      : type === 'select'
        ? html`<select name="${name}"${must}><option value="">Choose…</option>${options.map((one) => html`<option>${one}</option>`)}</select>`
        : html`<input type="${type}" name="${name}"${must} />`;
  return html`<label>${label}${required ? '' : html` <small>optional</small>`}${box}</label>`;
}

function form({ form: fields, full, closed, contactEmail }: GuestPage): Html {
  const contact = contactEmail ? html`<p class="ev-quiet">Questions? <a href="mailto:${contactEmail}">${contactEmail}</a></p>` : '';
  if (closed) return html`<h2>Registration is closed</h2>${contact}`;
  return html`<form id="register">
    <h2>${full ? 'Join the waiting list' : 'Register'}</h2>
    ${full ? html`<p>All seats are taken. Leave your name, and your host writes to you when one is free.</p>` : ''}
    <label>Name<input name="name" autocomplete="name" required /></label>
    <label>Email<input name="email" type="email" autocomplete="email" required /></label>
    <label>Company <small>optional</small><input name="company" autocomplete="organization" /></label>
    ${fields.map(question)}
    <p class="fault" role="alert"></p>
    <button>${full ? 'Join the waiting list' : 'Register'}</button>
    ${contact}
  </form>`;
}

function say(heading: string, ...lines: string[]): void {
  const card = document.getElementById('card')!;
  card.innerHTML = html`<div role="status" tabindex="-1"><h2>${heading}</h2>${lines.map((line) => html`<p>${line}</p>`)}</div>`.text;
  card.querySelector<HTMLElement>('[role=status]')?.focus();
}

async function register(given: HTMLFormElement, event: GuestPage): Promise<void> {
  const [button, fault] = [given.querySelector('button')!, given.querySelector<HTMLElement>('.fault')!];
  const typed = [...new FormData(given)].map(([key, value]) => [key, String(value)] as const);
  const of = (key: string): string => typed.find(([name]) => name === key)?.[1] ?? '';
  const answers = Object.fromEntries(typed.flatMap(([key, value]) => (key.startsWith('answer.') ? [[key.slice(7), value]] : [])));
  button.disabled = true;
  fault.textContent = '';
  const sent = {
    eventToken: event.eventToken,
    name: of('name'),
    email: of('email'),
    company: of('company'),
    answers,
    ref: query.get('ref') ?? '',
  };
  const answer = await ask('register', sent);
  button.disabled = false;
  if (!answer.ok) return void (fault.textContent = answer.error);
  const closing = event.blocks.find((block) => block.kind === 'closing' && block.on);
  const mailed = answer.mailed ? `We sent the details to ${of('email')}.` : 'We could not send you an email, but your host has your name.';
  if (answer.status === 'waitlist') return say('You’re on the waiting list', `You are number ${answer.position}.`, mailed);
  say(closing?.title || 'You’re registered', ...(closing?.kind === 'closing' && closing.text ? [closing.text] : []), mailed);
}

function offerToCancel({ eventToken }: GuestPage, id: string, key: string): void {
  const card = document.getElementById('card')!;
  card.innerHTML = html`<form id="cancel">
    <h2>Cancel your registration?</h2>
    <p>Your seat goes to somebody else, and you get no more reminders.</p>
    <p class="fault" role="alert"></p>
    <button>Cancel my registration</button>
  </form>`.text;
  card.addEventListener('submit', async (event) => {
    event.preventDefault();
    const answer = await ask('cancel', { eventToken, id, key });
    if (answer.ok) say('Your registration is cancelled', 'Thank you for telling us.');
    else card.querySelector('.fault')!.textContent = answer.error;
  });
}

/** The accent is the button's ground: its words are black or white, whichever reads better. */
function wear({ brand }: GuestPage): void {
  const { style } = document.documentElement;
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((at) => (parseInt(brand.accent.slice(at, at + 2), 16) / 255) ** 2.2);
  style.setProperty('--accent', brand.accent);
  style.setProperty('--on-accent', 0.2126 * red + 0.7152 * green + 0.0722 * blue > 0.18 ? '#111111' : '#ffffff');
  style.setProperty('--font', brand.font);
}

function draw(event: GuestPage): void {
  const { title, headerImage, background, brand, blocks } = event;
  document.title = title;
  wear(event);
  if (background) document.body.style.backgroundImage = `url(${JSON.stringify(background)})`;
  const logo = brand.page?.orgLogo || brand.logo;
  root.innerHTML = html`<main>
    ${headerImage ? html`<img class="banner" src="${headerImage}" alt="" />` : ''}
    <header>${logo ? html`<img class="logo" src="${logo}" alt="${brand.page?.orgName ?? ''}" />` : ''}<h1>${title}</h1></header>
    <article id="blocks">${render(blocks, event)}</article>
    <aside id="card">${form(event)}</aside>
    ${brand.footer ? html`<footer>${brand.footer}</footer>` : ''}
  </main>`.text;
}

if (page) {
  draw(page);
  const [cancelled, key] = [query.get('cancel'), query.get('key')];
  if (cancelled && key) offerToCancel(page, cancelled, key);
  document.getElementById('register')?.addEventListener('submit', (event) => {
    event.preventDefault();
    void register(event.currentTarget as HTMLFormElement, page);
  });
  void ask('view', { eventToken: page.eventToken, ref: query.get('ref') ?? '' });
}
