// The snippets for the user's own website: one reports its visits, the other is a form that brings leads.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card } from '#core/page/kit.ts';
import { makeKey, siteSnippets } from '../../shared/web-routes.ts';

type Kind = keyof typeof makeKey;
type Button = HTMLButtonElement;

const words = {
  beacon: {
    place: 'siteBeaconPanel',
    box: 'bcSnippet',
    name: 'Beacon',
    make: 'Create my beacon',
    question: 'Rotate the beacon key?',
    loss: 'Any page still running the OLD snippet stops reporting until you paste the new one in.',
    also: '',
    created: 'Beacon created',
    next: 'Paste the snippet before </body> on your site.',
    about: 'Counts who visits your website, and where they come from. The figures show under Site visits on the home page.',
  },
  form: {
    place: 'leadFormPanel',
    box: 'lfSnippet',
    name: 'Form',
    make: 'Create my form',
    question: 'Rotate the form key?',
    loss: 'Any page still running the OLD snippet stops sending you leads until you paste the new one in.',
    also: 'So do the forms of a site that you built here, until you publish it again.',
    created: 'Form created',
    next: 'Paste the snippet into your site.',
    about: 'A form for your website. What visitors send comes into your leads, graded.',
  },
} as const;

const makers = { beacon: '_siteBeaconMake', form: '_leadFormMake' } as const;
const copiers = { beacon: '_siteBeaconCopy', form: '_leadFormCopy' } as const;

function panel(kind: Kind, snippet: string): Html {
  const { about, box, make, name, next } = words[kind];
  if (!snippet) return html`<p class="muted">${about}</p>${button({ label: make, press: call(makers[kind], false, element) })}`;
  return html`<p class="muted">${about} ${next}</p>
    <textarea id="${box}" class="event-snippet" readonly rows="7" aria-label="${name} snippet">${snippet}</textarea>
    ${button({ label: 'Copy the snippet', press: call(copiers[kind], element) })}
    ${button({ label: 'Rotate key', kind: 'quiet', press: call(makers[kind], true, element) })}`;
}

async function load(kind: Kind): Promise<void> {
  const place = document.getElementById(words[kind].place);
  if (!place) return;
  const answer = await ask(siteSnippets, {});
  place.innerHTML = (answer.ok ? panel(kind, answer[kind]) : html`<p class="late" role="alert">${answer.error}</p>`).text;
}
export const _siteBeaconLoad = (): Promise<void> => load('beacon');
export const _leadFormLoad = (): Promise<void> => load('form');

async function make(kind: Kind, rotate: boolean, pressed: Button): Promise<void> {
  const { name, question, loss, also, created, next } = words[kind];
  const lines = ['A new key is minted and the old one is retired immediately.', loss, ...(also ? [also] : [])];
  if (rotate && !(await on.showConfirm(question, lines, 'Rotate'))) return;
  const rest = atWork(pressed, rotate ? 'Rotating…' : 'Creating…');
  const answer = await ask(makeKey[kind], { rotate });
  if (!answer.ok) {
    rest();
    return void on.showToast({ kind: 'error', title: name, msg: answer.error || 'failed' });
  }
  if (kind === 'beacon') on._siteBeaconMade();
  on.showToast({ kind: 'success', title: rotate ? 'Key rotated' : created, msg: next });
  await load(kind);
}
export const _siteBeaconMake = (rotate: boolean, pressed: Button): Promise<void> => make('beacon', rotate, pressed);
export const _leadFormMake = (rotate: boolean, pressed: Button): Promise<void> => make('form', rotate, pressed);

function copy(kind: Kind, pressed: Button): void {
  const box = document.querySelector<HTMLTextAreaElement>(`#${words[kind].box}`);
  if (!box) return;
  box.select();
  document.execCommand('copy');
  void navigator.clipboard?.writeText(box.value).catch(() => {});
  pressed.textContent = '✓ Copied';
  setTimeout(() => (pressed.textContent = 'Copy the snippet'), 1600);
}
export const _siteBeaconCopy = (pressed: Button): void => copy('beacon', pressed);
export const _leadFormCopy = (pressed: Button): void => copy('form', pressed);

export async function openWebPanels(place: HTMLElement): Promise<void> {
  const body = html`<div class="event-site"><h3>Visits</h3><div id="${words.beacon.place}"></div><h3>Leads</h3><div id="${words.form.place}"></div></div>`;
  place.innerHTML = card({ title: 'Your website', body }).text;
  await Promise.all([_siteBeaconLoad(), _leadFormLoad()]);
}
