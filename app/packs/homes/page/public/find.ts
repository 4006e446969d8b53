// Where a buyer tells an agent what they look for: their own words, what was understood of them, and how to answer.
import { atWork } from '#core/page/at-work.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { telOf } from '#book/records/shared/phone-number.ts';
import { applyAnswer, type AnswerKey, followUps, type Question } from '../../shared/find/questions.ts';
import { applyEdit, type Chip, chips, removeChip } from '../../shared/find/chips.ts';
import { type BuyerProfile, clean } from '../../shared/find/buyer-profile.ts';
import type { Group } from '../../shared/find/words.ts';
import { parse } from '../../shared/find/buyer-text.ts';
import type { FindPage, SentBuyer } from '../../shared/find/find.ts';
import './find.css';

type Shown = FindPage & { token: string; open: boolean };
const page = JSON.parse(document.getElementById('find-page')!.textContent) as Shown;
const { agent, areas, budgetSteps, examples = [], token, open } = page;
const options = { areas, ...(budgetSteps && { budgetSteps }) };
const root = document.getElementById('find')!;

let words = '';
let profile: BuyerProfile = parse('');
let questions: Question[] = [];
let answers: SentBuyer['answers'] = {};
/** What stands in the fields below, which outlives a look back at the words. */
let filled = new FormData();

/** Kept for a phone that loads the page again, which it may do whenever the page was out of sight. */
interface Held {
  /** In the box for the words, which may not have been read yet. */
  typed: string;
  words: string;
  profile: BuyerProfile;
  questions: Question[];
  answers: SentBuyer['answers'];
  filled: [name: string, value: string][];
}
const place = `find ${token}`;
/** Marks the second step in the browser's history, so that its own way back leads to the words and not away. */
const below = 'below';
let isSent = false;

function hold(): void {
  const [said, rest] = [document.querySelector<HTMLTextAreaElement>('#said'), document.querySelector<HTMLFormElement>('#rest')];
  if (rest) filled = new FormData(rest);
  const held = { typed: said?.value ?? words, words, profile, questions, answers, filled: [...filled] };
  try {
    if (isSent) sessionStorage.removeItem(place);
    else sessionStorage.setItem(place, JSON.stringify(held));
  } catch {
    // A private window keeps nothing.
  }
}

function takeUp(): string {
  try {
    const held = JSON.parse(sessionStorage.getItem(place) ?? '') as Held;
    ({ words, profile, questions, answers } = held);
    for (const [name, value] of held.filled) filled.append(name, value);
    return held.typed;
  } catch {
    return '';
  }
}

function header(): Html {
  const ways = [
    agent.phone && html`<a href="${telOf(agent.phone)}">${agent.phone}</a>`,
    agent.email && html`<a href="mailto:${agent.email}">${agent.email}</a>`,
  ];
  return html`<header>${agent.photo && html`<img src="${agent.photo}" alt="" />`}<p><b>${agent.name}</b>${agent.firm && html`<span>${agent.firm}</span>`}</p><p class="ways">${ways}</p></header>`;
}

function show(content: Html): void {
  root.innerHTML = html`${header()}<main>${content}</main>`.text;
}

function askForWords(typed: string = words): void {
  const served = new Intl.ListFormat('en').format(areas.map(({ name }) => name));
  const example = (text: string): Html => html`<button type="button" data-example="${text}">${text}</button>`;
  show(html`<form id="words">
    <h1>What home are you looking for?</h1>
    <label for="said">Say it in your own words: where, how big, for how much, and what matters to you.</label>
    <textarea id="said" rows="5" maxlength="4000" required placeholder="3 beds under 450k, a yard for the dog, no highway">${typed}</textarea>
    ${examples.length > 0 && html`<p class="examples">${examples.map(example)}</p>`}
    ${served && html`<p class="fh-quiet">${agent.name} works in ${served}.</p>`}
    <button>Continue</button>
  </form>`);
}

function chipHtml({ id, label, soft, neg }: Chip): Html {
  return html`<li${attributes({ class: [soft && 'soft', neg && 'neg'].filter(Boolean).join(' ') || undefined })}><button type="button" data-edit="${id}" title="Change this">${neg && 'No: '}${label}</button><button type="button" data-remove="${id}" aria-label="Remove ${label}">×</button></li>`;
}

function drawUnderstood(): void {
  const groups = chips(profile).map(
    ({ group, items }) =>
      html`<div data-group="${group}"><h3>${group}</h3><ul>${items.map(chipHtml)}<li><button type="button" data-edit="" aria-label="Add to ${group}">+</button></li></ul></div>`,
  );
  document.getElementById('understood')!.innerHTML = html`${groups}`.text;
}

function questionHtml({ key, ask, options: choices }: Question): Html {
  const type = key === 'where' ? 'checkbox' : 'radio';
  const chosen = [answers[key] ?? []].flat().map(String);
  const one = ({ v, label }: Question['options'][number]): Html =>
    html`<label><input${attributes({ type, name: key, value: v, checked: chosen.includes(String(v)) })} /><span>${label}</span></label>`;
  return html`<fieldset><legend>${ask}</legend>${choices.map(one)}</fieldset>`;
}

function askForTheRest(): void {
  const input = (name: string, label: string, more: object): Html =>
    html`<label>${label}<input${attributes({ name, maxlength: 80, value: String(filled.get(name) ?? ''), ...more })} /></label>`;
  const hasAgent = (said: string, label: string): Html =>
    html`<label><input${attributes({ type: 'radio', name: 'hasAgent', value: said, checked: filled.get('hasAgent') === said })} /><span>${label}</span></label>`;
  show(html`<form id="rest">
    <section><h1>This is what I understood</h1><blockquote>${words}</blockquote><button type="button" id="again">Change my words</button>
      <div id="understood"></div></section>
    ${questions.length > 0 && html`<section><h2>A little more</h2>${questions.map(questionHtml)}</section>`}
    <section><h2>How can ${agent.name} reach you?</h2><div class="fh-fields">
      ${input('first', 'First name', { required: true, autocomplete: 'given-name' })}${input('last', 'Last name', { autocomplete: 'family-name' })}
      ${input('email', 'Email', { type: 'email', autocomplete: 'email', maxlength: 200 })}${input('phone', 'Phone', { type: 'tel', autocomplete: 'tel', maxlength: 40 })}</div>
      <label class="tick"><input${attributes({ type: 'checkbox', name: 'textConsent', checked: filled.has('textConsent') })} /><span>You may text me about homes. Message and data rates may apply; reply STOP to end it.</span></label>
      <fieldset><legend>Do you work with an agent already?</legend>
        ${hasAgent('no', 'No')}${hasAgent('yes', 'Yes')}</fieldset>
      <p class="fault" role="alert"></p><button>Send to ${agent.name}</button></section>
  </form>`);
  drawUnderstood();
}

/** What an answer says goes where an earlier answer to the same question said something else. */
const saidBy: Partial<Record<AnswerKey, Partial<BuyerProfile>>> = {
  budget: { priceMin: null, priceMax: null },
  money: { preApproved: null, preApprovedAmount: null, financing: null },
};

function answered({ name, value, checked }: HTMLInputElement): void {
  const { key } = questions.find((one) => one.key === name) ?? {};
  if (!key) return;
  if (key === 'where') {
    const chosen = [answers.where ?? []]
      .flat()
      .map(String)
      .filter((one) => one !== value);
    answers.where = checked ? [...chosen, value] : chosen;
    if (checked) applyAnswer(profile, key, value, options);
    else profile.areas = profile.areas.filter((area) => area.name !== value);
  } else {
    answers[key] = value;
    applyAnswer(Object.assign(profile, saidBy[key]), key, value, options);
  }
  drawUnderstood();
}

/** A chip is rewritten where it stands. */
function edit(chip: HTMLElement): void {
  const { edit: id = '' } = chip.dataset;
  const group = chip.closest<HTMLElement>('[data-group]')!.dataset['group'] as Group;
  const box = Object.assign(document.createElement('input'), {
    value: id ? chip.textContent.replace(/^No: /, '') : '',
    maxLength: 80,
    ariaLabel: group,
  });
  let isDone = false;
  const finish = (keep: boolean): void => {
    if (isDone) return;
    isDone = true;
    if (keep && (id || box.value.trim())) applyEdit(profile, group, box.value, options, id || undefined);
    drawUnderstood();
  };
  box.addEventListener('blur', () => finish(true));
  box.addEventListener('keydown', (event) => {
    if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    finish(event.key === 'Enter');
  });
  chip.closest('li')!.replaceChildren(box);
  box.focus();
  box.select();
}

async function send(form: HTMLFormElement): Promise<void> {
  const given = new FormData(form);
  const of = (name: string): string => String(given.get(name) ?? '').trim();
  const fault = form.querySelector<HTMLElement>('.fault')!;
  fault.textContent = of('email') || of('phone') ? '' : 'Leave an email address or a phone number, so that you can be answered.';
  if (fault.textContent) return;
  const contact: SentBuyer['contact'] = {
    first: of('first'),
    last: of('last'),
    email: of('email'),
    phone: of('phone'),
    textConsent: given.has('textConsent'),
    hasAgent: of('hasAgent'),
  };
  const rest = atWork(form.querySelector<HTMLButtonElement>('section:last-child > button'), 'Sending…');
  const lost = { ok: false, error: 'This did not go through. Check your connection, and try again.' };
  const body = JSON.stringify({ token, words, profile: clean(profile), answers, contact } satisfies SentBuyer & { token: string });
  // A weak connection may take a request and never answer it.
  const signal = AbortSignal.timeout(30_000);
  const answer = await fetch('send', { method: 'POST', headers: { 'content-type': 'application/json' }, body, signal })
    .then((reply) => reply.json() as Promise<{ ok: boolean; error?: string }>)
    .catch(() => lost);
  rest();
  if (!answer.ok) return void (fault.textContent = answer.error ?? lost.error);
  isSent = true;
  show(
    html`<section role="status" tabindex="-1"><h1>Thank you, ${contact.first}</h1><p>${agent.name} has your search and will write to you. If something changes, open this page again and tell it anew.</p></section>`,
  );
  root.querySelector<HTMLElement>('[role=status]')?.focus();
}

root.addEventListener('submit', (event) => {
  event.preventDefault();
  const form = event.target as HTMLFormElement;
  if (form.id === 'rest') return void send(form);
  const said = form.querySelector('textarea')!.value.trim();
  // The same words again leave what was corrected below them.
  if (said !== words) {
    words = said;
    profile = parse(words, options);
    questions = followUps(profile, { ...options, max: 3 }).filter((one) => one.options.length > 0);
    answers = {};
  }
  history.pushState(below, '');
  askForTheRest();
  scrollTo(0, 0);
});
root.addEventListener('click', ({ target }) => {
  const pressed = (target as Element).closest<HTMLElement>('button');
  if (!pressed) return;
  const { example, edit: editId, remove } = pressed.dataset;
  if (example) root.querySelector('textarea')!.value = example;
  else if (pressed.id === 'again') {
    history.back();
  } else if (remove) {
    removeChip(profile, remove);
    drawUnderstood();
  } else if (editId !== undefined) edit(pressed);
});
root.addEventListener('change', ({ target }) => target instanceof HTMLInputElement && answered(target));

if (open) {
  const typed = takeUp();
  if (words && history.state === below) askForTheRest();
  else {
    // After a search was sent, this place in the history is the first step again.
    history.replaceState(null, '');
    askForWords(typed);
  }
  addEventListener('popstate', ({ state }) => {
    hold();
    isSent = false;
    if (state === below) askForTheRest();
    else askForWords();
  });
  document.addEventListener('visibilitychange', hold);
  addEventListener('pagehide', hold);
} else
  show(
    html`<section><h1>Talk to ${agent.name}</h1><p>This page takes no searches at the moment. Call or write, and tell what home you are looking for.</p></section>`,
  );
