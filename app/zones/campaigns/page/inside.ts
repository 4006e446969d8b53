import { ask } from '#core/page/ask.ts';
import { cleanHtml } from '#core/page/clean-html.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, button, checkbox, empty, field, iconButton, pill, sectionHead, select, tryAgain } from '#core/page/kit.ts';
import { closeOrAsk, showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import {
  approveMails,
  campaignPreview,
  campaignSetup,
  editMail,
  holdMails,
  refreshCampaign,
  sendMailNow,
  signalDone,
  startCampaign,
  stopCampaign,
  uneditMail,
  unholdMails,
  type CampaignView,
  type Preview,
  type Selection,
  type Setup,
  type ShownStep,
  type StepStatus,
} from '../shared/campaign.ts';
import { draw, drawWith, isTyped, state } from './state.ts';

const byId = <Found extends HTMLElement = HTMLInputElement>(id: string): Found | null => document.getElementById(id) as Found | null;
const failed = (error = ''): unknown => on.showToast({ kind: 'error', title: 'Email series', msg: error || 'That did not work.' });
const dayOf = (at = ''): string => (at ? new Date(at).toLocaleDateString(undefined, { month: 'short', day: 'numeric' }) : '');

type Tone = Parameters<typeof pill>[1];
const standings: Record<StepStatus, [string, Tone]> = {
  review: ['Waiting for your OK', 'amber'],
  approved: ['Approved', 'text'],
  queued: ['Goes by itself', 'text'],
  handed: ['With the cloud', 'text'],
  held: ['Held', 'muted'],
  sent: ['Sent', 'green'],
  error: ['Did not go', 'red'],
};

export function _zvZoneCampClose(): void {
  byId<HTMLDialogElement>('zvZcModal')?.close();
}

// The choices

const typedOne = '__typed';

function setupBody(setup: Setup): Html {
  const { title, theirCompany, products, productId, industry, mode, via, lenses, steps, people, sections, campaign } = setup;
  const isTypedProduct = campaign ? !campaign.productId && campaign.productName !== '' : !productId;
  const chosen = isTypedProduct ? typedOne : productId;
  const product = select({
    label: 'Product',
    value: chosen,
    choices: [...products.map(({ id, name }) => ({ value: id, label: name })), { value: typedOne, label: 'Another one…' }],
    more: { id: 'zvZcProd', onchange: call('_zvZoneCampProduct') },
  });
  const person = ({ ref, name, role, email, lens, on: isOn }: Setup['people'][number]): Html =>
    html`<div class="zc-person">${checkbox({ label: name || email, checked: isOn, value: ref, name: 'zvZcWho', more: { class: 'chk zvZcWho' } })}
      <span class="grow muted cut">${role || email}</span>${select({
        label: `What ${name || email} cares about`,
        bare: true,
        value: lens,
        choices: lenses.map(({ key, label }) => ({ value: key, label })),
        more: { class: 'zvZcLens', 'data-ref': ref },
      })}</div>`;
  return html`<p class="hint">${title}${phrase(' · ', theirCompany !== title && theirCompany)}. Five emails over two weeks, written from what is on the zone and shaped for each person.</p>
    <div class="zc-sides"><div>
      ${sectionHead({ title: 'Who gets it', count: people.length })}
      ${people.length ? people.map(person) : empty({ text: 'Nobody on this zone has an email address. Add people to the zone first.' })}
      ${sectionHead({ title: 'What it is about' })}${product}
      ${field({ label: 'Its name', value: isTypedProduct ? (campaign?.productName ?? '') : '', more: { id: 'zvZcProdName', maxlength: 80, placeholder: 'What you offer them' } })}
      ${field({ label: 'Their industry', value: industry, more: { id: 'zvZcInd', maxlength: 80 } })}
      ${sectionHead({ title: 'How it goes out' })}
      ${select({
        label: 'Before it goes',
        value: mode,
        choices: [
          { value: 'approve', label: 'I read each email first' },
          { value: 'auto', label: 'Send automatically' },
        ],
        more: { id: 'zvZcMode', onchange: call('_zvZoneCampDisarm') },
      })}
      ${select({
        label: 'From',
        value: via,
        choices: [
          { value: 'own', label: 'My own mailbox' },
          { value: 'relay', label: 'zovira’s mail relay, also while the app is shut' },
        ],
        more: { id: 'zvZcVia' },
      })}
    </div><aside>
      ${sectionHead({ title: 'The series' })}<ol class="zc-plan">${steps.map(({ name, day }) => html`<li><span class="num muted">Day ${day + 1}</span>${name}</li>`)}</ol>
      ${sectionHead({ title: 'Written from', count: sections.length })}
      ${sections.length ? html`<ul class="zc-plan">${sections.map((section) => html`<li class="cut">${section.title}</li>`)}</ul>` : empty({ text: 'The zone has no sections yet.' })}
    </aside></div>`;
}

function setupActions({ people, campaign }: Setup): Html {
  return html`<span id="zvZcNote" class="grow hint" role="status"></span>
    ${campaign && button({ label: 'Back', press: call('_zvZoneCampChange', false) })}
    ${button({ label: 'Build the series', kind: 'primary', disabled: !people.length, press: call('_zvZoneCampStart'), more: { id: 'zvZcGo' } })}`;
}

/** The name counts only for a product that is none of the list. */
export function _zvZoneCampProduct(): void {
  const name = byId('zvZcProdName');
  const line = name?.closest<HTMLElement>('.field');
  if (line) line.hidden = byId<HTMLSelectElement>('zvZcProd')?.value !== typedOne;
}

export function _zvZoneCampDisarm(): void {
  if (!state.armed) return;
  state.armed = false;
  note('');
  byId('zvZcGo')?.replaceChildren('Build the series');
}

function note(words: string | Html): void {
  const line = byId('zvZcNote');
  if (line) line.innerHTML = html`${words}`.text;
}

export async function _zvZoneCampStart(): Promise<void> {
  const [go, { setup, id }] = [byId<HTMLButtonElement>('zvZcGo'), state];
  if (state.busy || !setup || !go) return;
  const mode = byId<HTMLSelectElement>('zvZcMode')?.value || 'approve';
  const refs = [...document.querySelectorAll<HTMLInputElement>('.zvZcWho:checked')].map(({ value }) => value);
  if (!refs.length) return note('Tick at least one person.');
  if (mode === 'auto' && !state.armed) {
    state.armed = true;
    go.replaceChildren('Yes, send automatically');
    return note(
      html`<b class="soon">Automatic:</b> the first email goes to ${counted(refs.length, 'person', 'people')} within minutes, with no review. Press again to confirm.`,
    );
  }
  const lenses = [...document.querySelectorAll<HTMLSelectElement>('select.zvZcLens')];
  const product = byId<HTMLSelectElement>('zvZcProd')?.value ?? '';
  const isOwnName = product === typedOne;
  const sent = {
    id,
    mode,
    via: byId<HTMLSelectElement>('zvZcVia')?.value || 'own',
    refs,
    lens: Object.fromEntries(lenses.map((box) => [box.dataset['ref'] ?? '', box.value])),
    industry: byId('zvZcInd')?.value.trim() ?? '',
    productId: isOwnName ? '' : product,
    productName: isOwnName ? (byId('zvZcProdName')?.value.trim() ?? '') : '',
  };
  state.busy = true;
  go.disabled = true;
  go.replaceChildren('Writing the emails...');
  note('Summarising each section of the zone and writing five emails per person. About a minute.');
  const answer = await ask(startCampaign, sent).catch((error: Error) => ({ ok: false as const, error: error.message }));
  if (state.id !== id) return;
  state.busy = false;
  if (!answer.ok) {
    go.disabled = false;
    go.replaceChildren('Build the series');
    state.armed = false;
    return note(answer.error || 'Could not build it.');
  }
  Object.assign(state, { armed: false, changing: false });
  setup.campaign = answer.campaign;
  if (answer.skipped.length)
    on.showToast({ kind: 'info', title: 'Left out', msg: answer.skipped.map(({ name, why }) => `${name}: ${why}`).join('; ') });
  draw();
}

export function _zvZoneCampChange(isChanging: boolean): void {
  Object.assign(state, { changing: isChanging, armed: false });
  draw();
}

// The series

type Verb = 'approve' | 'hold' | 'unhold' | 'stop' | 'refresh' | 'signal-done';
const routes = {
  approve: approveMails,
  hold: holdMails,
  unhold: unholdMails,
  stop: stopCampaign,
  refresh: refreshCampaign,
  'signal-done': signalDone,
} as const;

function actionOf(ref: string, { key, status, skip }: ShownStep): Html | false {
  if (skip) return false;
  const act = (label: string, verb: Verb): Html =>
    button({ label, small: true, kind: verb === 'approve' ? 'line' : 'quiet', press: call('_zvZoneCampDo', verb, { ref, key }) });
  if (status === 'review') return html`${act('Approve', 'approve')}${act('Hold', 'hold')}`;
  if (status === 'held') return act('Bring back', 'unhold');
  if (status === 'error') return act('Try again', 'unhold');
  if (status === 'sent') return false;
  const now = button({ label: 'Send now', small: true, kind: 'quiet', press: call('_zvZoneCampNow', ref, key) });
  return html`${status !== 'handed' && now}${act('Hold', 'hold')}`;
}

function mailRow(ref: string, step: ShownStep): Html {
  const { key, name, subject, status, skip, sentAt, cloudSendAt, dueAt, error, heldWhy, edited } = step;
  const [label, tone] = skip ? (['Passed over', 'muted'] as const) : standings[status];
  const when = status === 'sent' ? dayOf(sentAt) : skip || status === 'held' ? '' : dayOf(cloudSendAt || dueAt);
  const detail = skip || error || heldWhy || subject;
  return html`<div class="zc-mail"><span class="num muted">${when}</span>
    <button type="button" class="two" onclick="${call('_zvZoneCampPrev', ref, key)}"><span class="strong cut">${name}${edited && html` <span class="muted">(your words)</span>`}</span><span class="${error ? 'late cut' : 'muted cut'}" title="${detail}">${detail}</span></button>
    ${pill(label, tone)}<span class="zc-acts">${actionOf(ref, step)}</span></div>`;
}

function runBody({ status, mode, tracks, signals }: CampaignView, { lenses }: Setup): Html {
  const open = signals.filter(({ done }) => !done);
  const signal = ({ id, text, next, kind }: (typeof open)[number]): Html =>
    html`<div class="zc-mail"><span>${pill(kind === 'joined' ? 'New' : 'Worth a call', kind === 'pricing' ? 'amber' : 'text')}</span>
      <span class="two"><span class="strong">${text}.</span><span class="muted">${next}</span></span>${button({ label: 'Done', small: true, press: call('_zvZoneCampDo', 'signal-done', { sid: id }) })}</div>`;
  const ofPerson = ({
    ref,
    name,
    email,
    role,
    lens,
    status: own,
    stopReason,
    joined,
    answeredAt,
    steps,
  }: CampaignView['tracks'][number]): Html => {
    const waiting = steps.filter((step) => step.status === 'review' && !step.skip).length;
    const isOn = status === 'active' && own === 'active';
    const actions =
      isOn &&
      html`${waiting > 1 && button({ label: `Approve ${waiting}`, small: true, kind: 'line', press: call('_zvZoneCampDo', 'approve', { ref }) })}
        ${iconButton({ label: `Stop for ${name || email}`, icon: 'close', small: true, press: call('_zvZoneCampDo', 'stop', { ref }) })}`;
    const what = [
      role || email,
      lenses.find(({ key }) => key === lens)?.label,
      joined && 'joined later',
      answeredAt && `answered ${dayOf(answeredAt)}`,
      own === 'stopped' && (stopReason || 'stopped'),
    ];
    return html`<section class="zc-track"><header class="zc-line">${avatar({ name: name || email })}<b>${name || email}</b><span class="grow muted cut">${what.filter(Boolean).join(' · ')}</span>${actions}</header>
      ${steps.map((step) => mailRow(ref, step))}</section>`;
  };
  const standing =
    status === 'stopped'
      ? 'This series is stopped: nothing more goes out.'
      : mode === 'auto'
        ? 'Emails go on their day without a review.'
        : 'Each email waits for your OK, then goes on its day.';
  return html`<p class="hint">${standing}</p>${open.length > 0 && html`${sectionHead({ title: 'What they are reading', count: open.length })}${open.map(signal)}`}
    ${tracks.length ? tracks.map(ofPerson) : empty({ text: 'Nobody is on this series yet.' })}`;
}

function runActions({ status, tracks }: CampaignView): Html {
  const active = tracks.filter((track) => track.status === 'active');
  const waiting = active.flatMap(({ steps }) => steps).filter((step) => step.status === 'review' && !step.skip).length;
  const isOn = status === 'active';
  return html`${isOn && button({ label: 'Stop the series', kind: 'danger', press: call('_zvZoneCampDo', 'stop', {}) })}<span class="grow"></span>
    ${isOn && button({ label: 'Write again', press: call('_zvZoneCampDo', 'refresh', {}), more: { title: 'Writes every email again that has not gone and that you have not changed, from what is on the zone now' } })}
    ${button({ label: isOn ? 'Change the choices' : 'Start again', kind: isOn ? 'line' : 'primary', press: call('_zvZoneCampChange', true) })}
    ${isOn && waiting > 0 && button({ label: `Approve all ${waiting}`, kind: 'primary', press: call('_zvZoneCampDo', 'approve', { all: true }) })}`;
}

export async function _zvZoneCampDo(verb: Verb, body: Selection & { sid?: string } = {}): Promise<void> {
  const { id, setup } = state;
  if (state.busy || !setup) return;
  if (
    verb === 'stop' &&
    !body.ref &&
    !(await showConfirm('Stop the whole series?', ['Nothing more goes out, also from the cloud. What was sent stays sent.'], 'Stop it'))
  )
    return;
  state.busy = true;
  const sent = { id, ...body, sid: body.sid ?? '' };
  const answer = await ask(routes[verb] as typeof approveMails, sent).catch((error: Error) => ({
    ok: false as const,
    error: error.message,
  }));
  if (state.id !== id) return;
  state.busy = false;
  if (!answer.ok) return void failed(answer.error);
  setup.campaign = answer.campaign;
  draw();
  // Where nothing changed on the zone, the mails look as they did.
  if (verb === 'refresh') on.showToast({ kind: 'success', title: 'The emails were written again' });
}

export async function _zvZoneCampNow(ref: string, key: string): Promise<void> {
  const { id } = state;
  if (state.busy) return;
  state.busy = true;
  const sent = await ask(sendMailNow, { id, ref, key }).catch((error: Error) => ({ ok: false as const, error: error.message }));
  const setup = await ask(campaignSetup, { id });
  if (state.id !== id) return;
  state.busy = false;
  if (!sent.ok) failed(sent.error);
  if (setup.ok) state.setup = setup;
  draw();
}

// One mail

function previewBody({ preview, editing }: NonNullable<typeof state.mail>): Html {
  const { subject, to, name, status, skip, edited, html: words } = preview;
  const [label, tone] = skip ? (['Passed over', 'muted'] as const) : standings[status];
  const clean = cleanHtml(words).text;
  const page = `<!doctype html><meta charset="utf-8"><base target="_blank"><style>body{margin:0;background:#f4f6fb}img{max-width:100%}</style>${clean}`;
  const shown = editing
    ? html`<div id="zvZcWords" class="zc-words" contenteditable="true" role="textbox" aria-multiline="true" aria-label="The email" oninput="${call('_zvZoneCampTyped')}" onclick="${call('_zvZoneCampStay', event)}">${cleanHtml(words)}</div>`
    : html`<iframe${attributes({ class: 'zc-frame', title: 'The email', sandbox: 'allow-popups allow-popups-to-escape-sandbox', srcdoc: page })}></iframe>`;
  return html`<div class="zc-line"><span class="grow cut">To <b>${name || to}</b> <span class="muted">${name && to}</span></span>${edited && pill('Your words', 'muted')}${pill(label, tone)}</div>
    ${skip && html`<p class="hint">${skip}, so it is not sent.</p>`}
    ${editing ? field({ label: 'Subject', value: subject, more: { id: 'zvZcSubject', maxlength: 200, oninput: call('_zvZoneCampTyped') } }) : html`<h3 class="zc-subject">${subject}</h3>`}${shown}`;
}

function previewActions({ preview, editing }: NonNullable<typeof state.mail>): Html {
  const { editable, edited } = preview;
  return html`${button({ label: 'Back', press: call('_zvZoneCampBack') })}<span id="zvZcNote" class="grow hint" role="status">${editing && 'Click into the email and change the words. Links and buttons keep where they go. Once saved, this email is yours: it is not rewritten.'}</span>
    ${edited && !editing && button({ label: 'Undo edit', press: call('_zvZoneCampUnedit') })}
    ${editing ? button({ label: 'Save', kind: 'primary', press: call('_zvZoneCampSaveMail') }) : editable && button({ label: 'Edit', kind: 'line', press: call('_zvZoneCampEditMail') })}`;
}

export async function _zvZoneCampPrev(ref: string, key: string): Promise<void> {
  const { id } = state;
  const answer = await ask(campaignPreview, { id, ref, key });
  if (state.id !== id) return;
  if (!answer.ok) return void failed(answer.error);
  const preview: Preview = answer;
  state.mail = { ref, key, preview, editing: false };
  draw();
}

export async function _zvZoneCampBack(): Promise<void> {
  if (isTyped() && !(await showConfirm('Discard what you typed?', ['It is not saved yet.'], 'Discard'))) return;
  if (state.mail?.editing) state.mail.editing = false;
  else state.mail = undefined;
  draw();
}

export function _zvZoneCampEditMail(): void {
  if (state.mail) state.mail.editing = true;
  draw();
  byId('zvZcWords')?.focus();
}

export function _zvZoneCampTyped(): void {
  const words = byId('zvZcWords');
  if (words) words.dataset['typed'] = '1';
}

/** A link in a mail that is being edited is text to change, and leads nowhere. */
export function _zvZoneCampStay(press: Event): void {
  if (press.target instanceof Element && press.target.closest('a')) press.preventDefault();
}

export async function _zvZoneCampSaveMail(): Promise<void> {
  const { id, mail, setup } = state;
  if (state.busy || !mail || !setup) return;
  const { ref, key } = mail;
  state.busy = true;
  const sent = { id, ref, key, subject: byId('zvZcSubject')?.value ?? '', html: byId('zvZcWords')?.innerHTML ?? '' };
  const answer = await ask(editMail, sent).catch((error: Error) => ({ ok: false as const, error: error.message }));
  if (state.id !== id) return;
  state.busy = false;
  if (!answer.ok) return note(html`<b class="late">${answer.error || 'Could not save it.'}</b>`);
  setup.campaign = answer.campaign;
  await _zvZoneCampPrev(ref, key);
}

export async function _zvZoneCampUnedit(): Promise<void> {
  const { id, mail, setup } = state;
  if (state.busy || !mail || !setup) return;
  const { ref, key } = mail;
  state.busy = true;
  const answer = await ask(uneditMail, { id, ref, key }).catch((error: Error) => ({ ok: false as const, error: error.message }));
  if (state.id !== id) return;
  state.busy = false;
  if (!answer.ok) return void failed(answer.error);
  setup.campaign = answer.campaign;
  await _zvZoneCampPrev(ref, key);
}

export async function _zvZoneCampLeave(): Promise<void> {
  const dialog = byId<HTMLDialogElement>('zvZcModal');
  if (dialog) await closeOrAsk(dialog, isTyped());
}

drawWith(() => {
  const [body, actions, { setup, mail, error, changing }] = [byId('zvZcBody'), byId('zvZcActs'), state];
  if (!body || !actions) return;
  const close = button({ label: 'Close', press: call('_zvZoneCampLeave') });
  const campaign = changing ? null : setup?.campaign;
  const [words, acts]: [Html, Html] =
    !setup || error
      ? [
          empty({ text: error || 'Could not read the zone.', action: tryAgain(call('_zvZoneCampOpen', state.id)), alert: true }),
          html`<span class="grow"></span>`,
        ]
      : mail
        ? [previewBody(mail), previewActions(mail)]
        : campaign
          ? [runBody(campaign, setup), runActions(campaign)]
          : setup.eligible
            ? [setupBody(setup), setupActions(setup)]
            : [empty({ text: setup.why }), html`<span class="grow"></span>`];
  body.innerHTML = words.text;
  actions.innerHTML = html`${close}${acts}`.text;
  _zvZoneCampProduct();
});
