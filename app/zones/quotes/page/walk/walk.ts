// From a pricing request to the priced rows on the reader's page.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, checked, element, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, openDialog, radio } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { proposalPdf } from '#book/proposals/shared/proposal.ts';
import { closeRequest, postQuote, pricingRequests, stillThere, type ListedRequest, type RequestDeal } from '../../shared/routes.ts';
import { quoteNums } from '../row.ts';

interface Walk {
  roomId: string;
  at: string;
  req?: ListedRequest;
  oppId: string;
  step: number;
  busy: boolean;
  err: string;
  done?: NonNullable<typeof postQuote.answer>;
  email: boolean;
}
const steps = ['Their request', 'The proposal', 'What they will see', 'Post it'];
const last = steps.length - 1;
const id = 'quoteWizard';

let Q: Walk | undefined;
/** The dialog goes for as long as the proposal is built; the walk stays. */
let isHidden = false;

const tell = (kind: 'success' | 'warn' | 'error', title: string, msg?: string): void => void on.showToast({ kind, title, msg });
/** The Shares page holds news back while the pointer rests on what was asked; the user's own answer is none. */
const showAnswered = (): unknown => document.querySelector('#panel-shared-accounts.active') && on._zvSharesRefresh(true);
const dialog = (): HTMLDialogElement | null => document.querySelector(`#${id}[open]`);
const dealOf = ({ req, oppId }: Walk): RequestDeal | undefined => req?.opps.find((deal) => deal.id === oppId);
const isComplete = (walk: Walk): boolean => walk.step === 0 || (dealOf(walk)?.rows.length ?? 0) > 0;

function show(): void {
  isHidden = false;
  const walk = Q;
  const closed = (): void => void (!isHidden && walk === Q && (Q = undefined));
  if (!dialog()) openDialog({ id, title: 'Answer a pricing request', width: 600, body: html`<div id="qwBody"></div>`, closed });
  draw();
}

function hide(): void {
  isHidden = true;
  const shown = dialog();
  shown?.removeAttribute('id');
  shown?.close();
}

export async function open(roomId: string, at: string): Promise<void> {
  Q = { roomId, at, oppId: '', step: 0, busy: false, err: '', email: false };
  show();
  await load();
}

async function load(): Promise<void> {
  const walk = Q;
  const answer = await ask(pricingRequests, {});
  if (!walk || walk !== Q) return;
  const list = answer.ok ? answer.list : [];
  const req = list.find((one) => one.roomId === walk.roomId && (!walk.at || one.at === walk.at)) ?? (walk.at ? undefined : list[0]);
  walk.err = req ? '' : answer.ok ? 'That request has already been answered.' : 'Could not read the request.';
  if (req) {
    const { opps } = req;
    const kept = opps.find((deal) => deal.id === walk.oppId) ?? opps.find((deal) => deal.open) ?? opps[0];
    Object.assign(walk, { req, roomId: req.roomId, at: req.at, oppId: kept?.id ?? '' });
  }
  draw();
}

function table({ rows }: RequestDeal): Html {
  const lines = rows.map(
    (row) =>
      html`<tr><td>${row.item}${row.note && html`<br /><span class="sm muted">${row.note}</span>`}</td><td class="num">${row.price}</td></tr>`,
  );
  return html`<table class="quote-rows"><tbody>${lines}</tbody></table>`;
}

function requestPart({ name, email, account, ago, fields, at, roomId }: ListedRequest): Html {
  const numbers = quoteNums({ roomId, at, fields });
  return html`<p><b>${name}</b> at ${account} asked what it costs, ${ago}.</p><p class="sm muted">${email || 'They left no address.'}</p>
    ${numbers.text ? numbers : html`<p class="hint">They sent no numbers.</p>`}`;
}

function proposalPart(walk: Walk, { opps }: ListedRequest): Html {
  if (!opps.length) return html`<p>This account has no deal yet. Add one on its page, and come back to price it.</p>`;
  const deal = dealOf(walk);
  const choices = opps.map((one) =>
    radio({
      label: `${one.name}${one.open ? '' : ' (closed)'}`,
      name: 'qwDeal',
      value: one.id,
      checked: one.id === walk.oppId,
      change: call('_qwDeal', value),
    }),
  );
  const state = deal?.version ? `Version ${deal.version} of its proposal is what they will get.` : 'It has no proposal yet.';
  return html`<div class="quote-deals" role="radiogroup" aria-label="Deal">${choices}</div><p>${state}</p>
    ${button({ label: deal?.version ? 'Adjust the proposal' : 'Build the proposal', kind: 'line', press: call('_qwBuild') })}
    ${Boolean(deal?.version) && !deal?.rows.length && html`<p class="soon">No line of it has a price and a name.</p>`}`;
}

function lastPart(walk: Walk, { name, email, title }: ListedRequest): Html {
  return html`<p>The prices go into the Pricing section of <b>${title}</b>, and the request is closed.</p>
    ${email ? checkbox({ label: `Also write to ${name} that they are there`, checked: walk.email, change: call('_qwMail', checked) }) : html`<p class="hint">${name} left no address, so nobody is written to.</p>`}`;
}

function partOf(walk: Walk): Html {
  const { req, step, done, err } = walk;
  if (err) return html`<p role="status">${err}</p>`;
  if (!req) return html`<p class="muted" role="status">Reading the request…</p>`;
  if (done) {
    const mail = done.mailError && html`<p class="late" role="alert">The email did not go out: ${done.mailError}</p>`;
    const old = done.oldQuote && html`<p class="soon">${stillThere(done.oldQuote)}</p>`;
    return html`<p role="status">Version ${done.v} is on ${req.name}’s page.</p>${old}${mail}`;
  }
  const deal = dealOf(walk);
  return [() => requestPart(req), () => proposalPart(walk, req), () => html`${deal && table(deal)}`, () => lastPart(walk, req)][step]!();
}

function foot(walk: Walk): Html {
  const { step, busy, req, done, err } = walk;
  const close = button({ label: 'Close', press: call('_qwClose') });
  if (err || !req) return close;
  if (done) return html`${button({ label: 'File it as a PDF', kind: 'line', press: call('_qwPdf', element) })}${close}`;
  const next = step === last ? (busy ? 'Posting…' : 'Post the quote') : 'Next';
  return html`${button({ label: 'Close without posting', kind: 'quiet', press: call('_qwHandled') })}<span class="grow"></span>
    ${step > 0 && button({ label: 'Back', disabled: busy, press: call('_qwGo', -1) })}
    ${button({ label: next, kind: 'primary', disabled: busy || !isComplete(walk), press: call('_qwGo', 1) })}`;
}

function draw(): void {
  const place = dialog()?.querySelector('#qwBody');
  if (!place || !Q) return;
  const walk = Q;
  const list = steps.map((name, at) => html`<li${attributes({ 'aria-current': at === walk.step && !walk.done && 'step' })}>${name}</li>`);
  place.innerHTML = html`<ol class="quote-steps">${list}</ol>${partOf(walk)}<div class="quote-foot">${foot(walk)}</div>`.text;
}

export function _qwDeal(oppId: string): void {
  if (Q) Q.oppId = oppId;
  draw();
}

export function _qwMail(email: boolean): void {
  if (Q) Q.email = email;
}

export async function _qwGo(direction: number): Promise<void> {
  const walk = Q;
  if (!walk || walk.busy || walk.done) return;
  if (direction < 0) walk.step = Math.max(0, walk.step - 1);
  else if (!isComplete(walk)) return;
  else if (walk.step < last) walk.step += 1;
  else return post(walk);
  draw();
}

async function post(walk: Walk): Promise<void> {
  const { roomId, at, oppId, email, req } = walk;
  walk.busy = true;
  draw();
  const answer = await ask(postQuote, { roomId, at, oppId, email: email && Boolean(req?.email) });
  walk.busy = false;
  if (answer.ok) walk.done = answer;
  else tell('error', 'Not posted', answer.error || 'failed');
  draw();
  if (answer.ok) void showAnswered();
}

/** The walk comes back once the builder is closed; another version of the quote opens a builder of its own. */
function afterBuilder(): void {
  const builder = document.querySelector('#ppOverlay');
  if (builder) return builder.addEventListener('close', () => setTimeout(afterBuilder), { once: true });
  if (!Q) return;
  show();
  void load();
}

export async function _qwBuild(): Promise<void> {
  if (!Q?.oppId) return tell('warn', 'Open the deal to build its proposal');
  hide();
  await on._ppOpen(Q.oppId);
  afterBuilder();
}

export async function _qwHandled(): Promise<void> {
  const walk = Q;
  if (!walk?.req) return;
  const { name } = walk.req;
  if (!(await showConfirm(`Close ${firstNameOf(name) || name}’s pricing request without posting anything to their zone?`, [], 'Close it')))
    return;
  const answer = await ask(closeRequest, { roomId: walk.roomId, at: walk.at });
  if (!answer.ok) return tell('error', 'Could not close it', answer.error);
  tell('success', 'Request closed', 'Nothing was posted.');
  _qwClose();
  void showAnswered();
}

export async function _qwPdf(pressed?: HTMLButtonElement): Promise<void> {
  const { oppId = '', done } = Q ?? {};
  if (!oppId || !done) return;
  const isFiled = atWork(pressed, 'Filing…');
  const answer = await ask(proposalPdf, { oppId, version: done.v, save: true });
  isFiled();
  if (answer.ok && answer.saved) tell('success', 'PDF filed', 'It is in the account’s files.');
  else tell('error', 'PDF not filed', answer.ok ? 'failed' : answer.error);
}

export function _qwClose(): void {
  Q = undefined;
  dialog()?.close();
}
