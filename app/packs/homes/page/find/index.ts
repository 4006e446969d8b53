/** The agent's own link on the start page: how to hand it out, and who came in by it. */
import { agree } from '#core/page/agree.ts';
import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { handOver } from '#core/page/download.ts';
import { call, checked, expose, type Handlers, on } from '#core/page/handlers.ts';
import { escape, html, type Html } from '#core/page/html.ts';
import { button, card, empty, sectionHead, toggle, tryAgain } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { qrCode, showQrCode } from '#core/page/qr-code.ts';
import { counted } from '#core/shared/counted.ts';
import type { WalkState } from '#day/start/shared/walkthrough.ts';
import { findLink, type FindLink, findRows, type FindRow, publishFind, rotateFind, sendFind } from '../../shared/find/find.ts';
import { backHome, stage } from '../start/pieces.ts';
import { buyerRow, sendLabel } from './brief.ts';
import './find.css';

type Walkthrough = Exclude<Parameters<Handlers['_zvsWizard']>[0], { load: unknown }>;
interface FindState extends WalkState {
  wiz: 'find_home';
  d: { link?: FindLink; agent?: { name: string } };
  rows: FindRow[];
  month: number;
  loaded: boolean;
}
/** The view that shows, for a page that is sent from the morning brief. */
const FS: { v?: FindState } = {};
const CTA = 'Looking for a home? Tell me what you want.';

async function load(v: FindState): Promise<void> {
  const [link, rows] = await Promise.all([ask(findLink, {}), ask(findRows, { days: 30 })]);
  const fault = [link, rows].find((answer) => 'ok' in answer && !answer.ok) as { error?: string } | undefined;
  Object.assign(v, {
    // What could not be read stays as it was.
    d: 'agent' in link ? link : v.d,
    rows: 'rows' in rows ? rows.rows : v.rows,
    month: ('rows' in rows ? rows.month : undefined) ?? ('agent' in link ? link.month : 0) ?? 0,
    loaded: true,
    ...(fault && { error: fault.error ?? 'Your link could not be read.' }),
  });
  if (stage().ST.cur === v) stage().render();
}

const address = (): string => FS.v?.d.link?.url ?? '';

async function after({ d }: FindState): Promise<void> {
  const box = document.getElementById('fhQr');
  if (!box || !d.link) return;
  const code = await qrCode(d.link.url, { cellSize: 6, margin: 0, scalable: true }).catch(() => html`The QR encoder is not available.`);
  box.innerHTML = code.text;
}

const btnSnippet = (url: string): string =>
  `<a href="${escape(url)}" style="display:inline-block;padding:12px 20px;border-radius:8px;background:#111;color:#fff;font:600 16px system-ui,sans-serif;text-decoration:none">Find my home</a>`;
const iframeSnippet = (url: string): string =>
  `<iframe src="${escape(url)}" title="Find my home" style="width:100%;height:820px;border:0" loading="lazy"></iframe>`;
const forms: { readonly [what: string]: readonly [title: string, write: (url: string) => string] } = {
  link: ['Link copied', (url) => url],
  button: ['Button code copied', btnSnippet],
  iframe: ['Embed code copied', iframeSnippet],
  sig: ['Signature line copied', (url) => `Looking for a home? Tell me what you want: ${url}`],
};

export async function _fhCopy(what: string): Promise<void> {
  const [title, write] = (Object.hasOwn(forms, what) && forms[what]) || [];
  if (!address() || !write) return;
  const isCopied = await copyText(write(address()));
  on.showToast(isCopied ? { kind: 'success', title: title ?? 'Copied' } : { kind: 'error', title: 'Could not copy' });
}

export async function _fhQrFull(): Promise<void> {
  const name = FS.v?.d.agent?.name;
  if (address()) await showQrCode(address(), CTA, `Point your camera at the code${name ? ` — it goes to ${name}` : ''}`).catch(() => {});
}

const printed = 1200;
async function pngOf(svg: string): Promise<Blob> {
  const image = new Image(printed, printed);
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg.replace('<svg', `<svg width="${printed}" height="${printed}"`))}`;
  await image.decode();
  const canvas = Object.assign(document.createElement('canvas'), { width: printed, height: printed });
  const paper = canvas.getContext('2d')!;
  paper.fillStyle = '#fff';
  paper.fillRect(0, 0, printed, printed);
  paper.drawImage(image, 0, 0, printed, printed);
  return new Promise((done, fail) => canvas.toBlob((file) => (file ? done(file) : fail(new Error('no picture')))));
}

export async function _fhQrDown(kind: string): Promise<void> {
  if (!address()) return;
  let svg = '';
  try {
    svg = (await qrCode(address(), { cellSize: 10, margin: 4, scalable: true })).text;
  } catch (error) {
    return void on.showToast({ kind: 'error', title: 'QR', msg: (error as Error).message });
  }
  if (kind === 'svg') return handOver('buyer-link-qr.svg', new Blob([svg], { type: 'image/svg+xml;charset=utf-8' }));
  const png = await pngOf(svg).catch(() => undefined);
  if (png) handOver('buyer-link-qr.png', png);
  else on.showToast({ kind: 'error', title: 'PNG not made' });
}

/** One step at a time; what went wrong stays in the view, and the view is read again. */
async function act(step: () => Promise<{ ok: boolean; error?: string }>): Promise<boolean> {
  const { v } = FS;
  if (!v || v.busy) return false;
  v.busy = true;
  stage().setBusy(true);
  const answer = await step();
  stage().setBusy(false);
  v.busy = false;
  v.error = '';
  await load(v);
  if (!answer.ok) v.error = answer.error ?? '';
  if (stage().ST.cur === v) stage().render();
  return answer.ok;
}

export async function _fhRotate(): Promise<void> {
  const warning =
    'Every QR code and link you have handed out stops taking searches — those pages will show your contact details only. Buyers who already sent theirs are not affected.';
  if (!(await agree(`Make a new link? ${warning}`, 'Make a new link'))) return;
  if (await act(() => ask(rotateFind, {})))
    on.showToast({ kind: 'success', title: 'New link made', msg: 'Print new cards and update your website.' });
}

/** The first link, or whether the one there is takes searches. */
export async function _fhPublish(isOpen: boolean): Promise<void> {
  await act(() => ask(publishFind, { paused: !isOpen }));
}

export async function _findSend(id: string, control?: HTMLButtonElement): Promise<unknown> {
  const label = (text: string, isBusy: boolean): void => {
    if (control) Object.assign(control, { disabled: isBusy, textContent: text });
  };
  label('Sending…', true);
  const answer = await ask(sendFind, { id });
  if (!answer.ok || answer.handoff) label(sendLabel, false);
  if (!answer.ok) on.showToast({ kind: 'error', title: 'Not sent', msg: answer.error });
  else if (answer.handoff) {
    const [why, { draftId = '', proposalId }] = [`${answer.reason} — the draft is open for you`, answer];
    if (proposalId) await on._qvlAct(proposalId, 'edit', { draftId, _qvlHandoff: true, why });
    else {
      on.showToast({ kind: 'info', title: 'Not sent yet', msg: `${why}.` });
      await on._inboxOpenDraft(draftId);
    }
  } else {
    const { note = '' } = answer;
    on.showToast({ kind: 'success', title: 'Rudi Zadu sent', msg: note });
    const row = control?.closest('[data-find-row]');
    if (row) row.outerHTML = html`<p class="muted find-sent">Sent — ${note}</p>`.text;
    if (FS.v && stage().ST.cur === FS.v) await load(FS.v);
  }
  return answer;
}

function linkCard({ url, paused }: FindLink): Html {
  const copy = (label: string, what: string): Html => button({ label, small: true, press: call('_fhCopy', what) });
  const body = html`<div class="find-link"><div id="fhQr" class="fh-qr"></div><div>
    <p><a href="${url}" target="_blank" rel="noopener">${url}</a></p>
    <p class="find-ways">${copy('Copy the link', 'link')}${copy('Website button', 'button')}${copy('Embed code', 'iframe')}${copy('Mail signature', 'sig')}</p>
    <p class="find-ways">${button({ label: 'QR full screen', small: true, press: call('_fhQrFull') })}${button({ label: 'QR as SVG', small: true, press: call('_fhQrDown', 'svg') })}${button({ label: 'QR as PNG', small: true, press: call('_fhQrDown', 'png') })}</p>
    ${toggle({ label: 'Buyers can send their search', checked: !paused, change: call('_fhPublish', checked) })}</div></div>`;
  return card({ title: 'Your link', actions: button({ label: 'Make a new link', small: true, press: call('_fhRotate') }), body });
}

function view({ d, rows, month, loaded, error }: FindState): Html {
  const title = stage().title('Find my home');
  const about = html`<p class="muted">Buyers tell you in their own words what they look for. Each becomes a contact with a search and a page of their own.</p>`;
  const fault = error && html`<p class="wiz-error" role="alert">${error}</p>`;
  if (!loaded) return html`${title}${about}${empty({ text: 'Looking…' })}`;
  if (!d.agent) {
    const unread = empty({
      text: error || 'Your link could not be read.',
      action: tryAgain(call('_zvsWizOpen', 'find_home')),
      alert: true,
    });
    return html`${title}${about}${unread}${stage().go(backHome())}`;
  }
  const make = button({ label: 'Make my link', kind: 'primary', press: call('_fhPublish', true) });
  const none = empty({ text: 'Nobody has written by your link in the last 30 days.' });
  const buyers = html`${sectionHead({ title: 'Buyers of the last 30 days', count: rows.length })}<section class="card">${rows.length ? lateRows(rows, buyerRow, 14) : none}</section>`;
  return html`${title}${about}${fault}${d.link ? linkCard(d.link) : empty({ text: 'You have no link yet.', action: make })}
    ${d.link && html`<p class="muted">${counted(month, 'buyer')} this month</p>${buyers}`}${stage().go(backHome())}`;
}

export const findHome: Walkthrough = {
  key: 'find_home',
  async open(context) {
    const v: FindState = {
      view: 'wiz',
      wiz: 'find_home',
      step: 1,
      said: 'find my home',
      error: '',
      d: {},
      rows: [],
      month: 0,
      loaded: false,
    };
    FS.v = v;
    context.done(v);
    await load(v);
  },
  view: (state) => view(state as FindState),
  after: (state) => after(state as FindState),
};

interface Own {
  _fhCopy: typeof _fhCopy;
  _fhPublish: typeof _fhPublish;
  _fhQrDown: typeof _fhQrDown;
  _fhQrFull: typeof _fhQrFull;
  _fhRotate: typeof _fhRotate;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ _fhCopy, _fhPublish, _fhQrDown, _fhQrFull, _fhRotate });
