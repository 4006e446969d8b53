/** One mail of a series: read, and changed by hand. */
import { ask } from '#core/page/ask.ts';
import { cleanHtml } from '#core/page/clean-html.ts';
import { call, event } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, field, pill } from '#core/page/kit.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { campaignPreview, editMail, uneditMail, type Preview } from '../shared/campaign.ts';
import { byId, draw, failed, mayLeave, note, state } from './state.ts';
import { standings } from './series.ts';

export function previewBody({ preview, editing }: NonNullable<typeof state.mail>): Html {
  const { subject, to, name, status, skip, edited, links, html: words } = preview;
  const [label, tone] = skip ? (['Passed over', 'muted'] as const) : standings[status];
  const clean = cleanHtml(words).text.replaceAll(xmlText(links.reader), () => xmlText(links.owner));
  const page = `<!doctype html><meta charset="utf-8"><base target="_blank"><style>body{margin:0;background:#f4f6fb}img{max-width:100%}</style>${clean}`;
  const shown = editing
    ? html`<div id="zvZcWords" class="zc-words" contenteditable="true" role="textbox" aria-multiline="true" aria-label="The email" oninput="${call('_zvZoneCampTyped')}" onclick="${call('_zvZoneCampStay', event)}">${cleanHtml(words)}</div>`
    : html`<iframe${attributes({ class: 'zc-frame', title: 'The email', sandbox: 'allow-popups allow-popups-to-escape-sandbox', srcdoc: page })}></iframe>`;
  return html`<div class="zc-line"><span class="grow cut">To <b>${name || to}</b> <span class="muted">${name && to}</span></span>${edited && pill('Your words', 'muted')}${pill(label, tone)}</div>
    ${skip && html`<p class="hint">${skip}, so it is not sent.</p>`}
    ${editing ? field({ label: 'Subject', value: subject, more: { id: 'zvZcSubject', maxlength: 200, oninput: call('_zvZoneCampTyped') } }) : html`<h3 class="zc-subject">${subject}</h3>`}${shown}`;
}

export function previewActions({ preview, editing }: NonNullable<typeof state.mail>): Html {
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
  state.mail = { ref, key, preview, editing: false, listTop: state.mail?.listTop ?? byId('zvZcModal')?.scrollTop ?? 0 };
  draw();
}

export async function _zvZoneCampBack(): Promise<void> {
  if (!(await mayLeave())) return;
  const { mail } = state;
  if (mail?.editing) mail.editing = false;
  else state.mail = undefined;
  draw();
  if (mail && !state.mail) byId('zvZcModal')?.scrollTo(0, mail.listTop);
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
  if (!mail || !setup) return;
  if (state.busy) return note('The last step is still under way. Press Save again in a moment.');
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
