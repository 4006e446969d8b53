/** The ways in which a quote leaves: in a mail, as a PDF, on a zone, by the clipboard. */
import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { handOver } from '#core/page/download.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, openFloat, row } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { type Refused, request } from '#core/shared/route.ts';
import { dealPeople, type DealPerson } from '#book/deals/shared/deal-routes.ts';
import { quoteZones, stillThere, updateQuote, type QuoteZone } from '#zones/quotes/shared/routes.ts';
import { _zvQuotePickTo, quoteMail } from '../../shared/document.ts';
import { proposalPdf } from '../../shared/proposal.ts';
import { documentNow } from './preview.ts';
import { _PP, tell } from './state.ts';
import { saveThen } from './versions.ts';

/** The editor that the composer's Insert menu writes into, while it shows. */
export function openEditor(): HTMLElement | null {
  const editor = document.getElementById(on._evtTargetRte || 'inbCmpBody2');
  return editor?.checkVisibility() ? editor : null;
}

const isCaretIn = (editor: HTMLElement | null): boolean => editor?.contains(getSelection()?.anchorNode ?? null) ?? false;

/** The quote is to stand where the seller stopped writing the mail, and the builder takes the caret. */
export function keepCaret(): void {
  if (isCaretIn(openEditor())) on._evtSaveCaret();
}

function insertIntoMail(): Promise<void> {
  return saveThen({ markUsed: true, usedAs: 'email' }, ({ version, html: quote }) => {
    on._ppClose();
    on._evtRestoreCaret();
    const editor = openEditor();
    if (!editor || !isCaretIn(editor) || !document.execCommand('insertHTML', false, `${quote}<br>`))
      return showToast({ kind: 'info', title: `Saved as v${version}`, msg: 'No composer was open — reopen the builder and use Copy.' });
    editor.dispatchEvent(new Event('input', { bubbles: true }));
    return showToast({
      kind: 'success',
      title: 'Inserted',
      msg: `This is v${version} on the deal — edits from here become v${version + 1}.`,
    });
  });
}

function emailIt(): Promise<void> {
  return saveThen({ markUsed: true, usedAs: 'email' }, async ({ version, html: quote }, { oppId, opts, data: { opportunity } }) => {
    const answer = await ask(dealPeople, { id: oppId });
    const { named = undefined, people = [] } = answer.ok ? answer : {};
    const to = _zvQuotePickTo<Partial<DealPerson>>([...(named ? [{ ...named, main: true }] : []), ...people]);
    const { subject, html: body } = quoteMail(quote, opportunity, opts, to);
    on._ppClose();
    const about = { companyId: opportunity.companyId, kind: 'oneoff', source: 'proposal' };
    await on._mailCompose({
      hash: `__compose__${Date.now().toString(36)}`,
      mode: 'new',
      to: to?.email ?? '',
      subject,
      title: subject,
      bodyHtml: body,
      ...about,
    });
    // Whoever has changed companies since would read a price that isn't theirs.
    const who = `${to?.name || to?.email}${to?.elsewhere ? `, who is at ${to.company}` : ''}`;
    const msg = to
      ? `To ${who}. This is v${version} on the deal. Nothing is sent until you press Send.`
      : `Nobody on this deal has an email address, so To is empty. This is v${version} on the deal.`;
    showToast({ kind: to?.elsewhere ? 'warning' : to ? 'success' : 'info', title: 'Quote in a new email', msg });
  });
}

/** Into the mail that is being written, else into a new one. */
export function _ppInsert(): Promise<void> {
  return openEditor() ? insertIntoMail() : emailIt();
}

/** Downloads the quote as a PDF, or files it with the account. */
export function _ppPdf(save: boolean): Promise<void> {
  return saveThen({}, async ({ version }, { oppId }) => {
    tell('Making the PDF…');
    if (save) {
      const filed = await ask(proposalPdf, { oppId, version, save });
      return filed.ok ? tell(`${filed.filename} is in the account’s files.`, 'ok') : tell(filed.error, 'late');
    }
    const { path, body = null } = request(proposalPdf, { oppId, version });
    const answer = await fetch(path, { method: 'POST', body, headers: { 'content-type': 'application/json' } });
    if (!answer.ok) return tell(((await answer.json()) as Refused).error, 'late');
    const [, name = 'Quote.pdf'] = /''(.+)$/.exec(answer.headers.get('content-disposition') ?? '') ?? [];
    handOver(decodeURIComponent(name), await answer.blob());
    return tell(`v${version} was downloaded.`, 'ok');
  });
}

export async function _ppCopy(): Promise<void> {
  const quote = await documentNow();
  if (!quote) return tell('There is nothing to copy until the preview shows the quote.', 'late');
  try {
    await navigator.clipboard.write([new ClipboardItem({ 'text/html': quote, 'text/plain': quote })]);
    tell('Copied — paste into any rich editor.', 'ok');
  } catch {
    if (await copyText(quote)) tell('Copied as HTML source.', 'ok');
    else tell('Could not copy', 'late');
  }
}

let zones: QuoteZone[] = [];

/** Adds the zone's button to the footer, where the deal or its account has a live zone. */
export async function offerZones(): Promise<void> {
  const builder = _PP;
  const answer = builder && (await ask(quoteZones, { oppId: builder.oppId }));
  const [first, ...others] = answer?.ok ? answer.zones : [];
  if (!first || builder !== _PP || document.getElementById('ppZoneBtn')) return;
  zones = [first, ...others];
  const title = `Save this version and show its numbers in the Pricing section of ${others.length ? 'one of this deal’s zones' : first.title}`;
  const label = first.hasPricing ? 'Update the zone' : 'Put it on the zone';
  document
    .getElementById('ppInsert')
    ?.insertAdjacentHTML('beforebegin', button({ label, press: call('_ppZoneAsk', element), more: { id: 'ppZoneBtn', title } }).text);
}

function zoneRow({ id, title, account, hasPricing, rows, otherDeal }: QuoteZone): Html {
  const now = hasPricing ? `Replaces its ${counted(rows, 'row')}` : 'Gets a Pricing section';
  const detail = otherDeal
    ? html`<span class="soon">Its pricing is from another deal, and would be replaced</span>`
    : [account, now].filter(Boolean).join(' · ');
  return row({ title, detail, press: call('_ppZonePost', id) });
}

export function _ppZoneAsk(anchor: Element): void {
  if (anchor.ariaExpanded) return;
  const notify = checkbox({ label: 'Tell the people who follow it', checked: true, more: { id: 'ppZoneNotify' } });
  openFloat(anchor, { label: 'Zones', content: html`<h3>Show it on</h3>${zones.map(zoneRow)}${notify}` }).id = 'ppZoneAsk';
}

export async function _ppZonePost(roomId: string): Promise<void> {
  const notify = document.querySelector<HTMLInputElement>('#ppZoneNotify')?.checked === true;
  document.getElementById('ppZoneAsk')?.hidePopover();
  const control = document.querySelector<HTMLButtonElement>('#ppZoneBtn');
  if (!control) return;
  control.disabled = true;
  await saveThen({ markUsed: true, usedAs: 'zone' }, async ({ version }, { oppId }) => {
    tell('Updating the zone…');
    const answer = await ask(updateQuote, { oppId, roomId, version, notify });
    if (!answer.ok) {
      tell(answer.error || 'The zone was not updated', 'late');
      return showToast({ kind: 'error', title: 'Zone not updated', msg: answer.error || 'No reason given.' });
    }
    const told = answer.notified
      ? `${counted(answer.notified, 'follower')} told.`
      : 'Nobody was told: nobody follows it yet, or it showed the same before.';
    tell(`v${version} is on the zone (${counted(answer.rows, 'row')}).`, 'ok');
    zones = zones.map((zone) => (zone.id === roomId ? { ...zone, hasPricing: true, rows: answer.rows, otherDeal: false } : zone));
    control.textContent = 'Update the zone';
    return showToast({
      kind: 'success',
      title: 'Zone updated',
      msg: [`${answer.title} now shows v${version}.`, notify ? told : 'Nobody was told.', answer.oldQuote && stillThere(answer.oldQuote)]
        .filter(Boolean)
        .join(' '),
    });
  });
  control.disabled = false;
}
