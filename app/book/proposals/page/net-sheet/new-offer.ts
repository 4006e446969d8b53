import { ask } from '#core/page/ask.ts';
import { changedFields } from '#core/page/changed-fields.ts';
import { say } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, openDialog, select, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import { _pipeNum, fmtAmount } from '#book/deals/shared/money.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { linkRecords, saveRecord } from '#book/records/shared/record-routes.ts';
import { refSearch, setRef } from '#book/records/shared/ref-routes.ts';
import { contingencies, offerOf } from '../../shared/net-sheet.ts';

const offers = tableName('offer');
const saveLabel = 'Record the offer';

/** Whoever alone has this name on file finds the offer on their own page too. */
async function pointAt(entityId: string, key: string, name: string): Promise<void> {
  const found = name.length > 1 ? await ask(refSearch, { types: 'contact', q: name }) : undefined;
  const [hit, ...others] = found?.ok ? found.results.filter((one) => one.name === name) : [];
  if (hit && !others.length) await ask(setRef, { entityType: offers, entityId, key, refType: hit.type, refId: hit.id });
}

async function record(form: HTMLFormElement, type: string, listing: AnyRecord): Promise<void> {
  const offer = offerOf(type, listing, Object.fromEntries(new FormData(form)), _zvTodayLocal());
  const refuse = (name: string, why: string): void => {
    say('dmOfferMsg', why, 'late');
    form.querySelector<HTMLElement>(`[name=${name}]`)?.focus();
  };
  if (!offer['buyer']) return refuse('buyer', 'Who is the buyer?');
  if (_pipeNum(offer['offerAmount']) <= 0) return refuse('offerAmount', 'The offer amount is the one number the compare needs.');
  const save = form.querySelector<HTMLButtonElement>('[type=submit]')!;
  Object.assign(save, { disabled: true, textContent: 'Saving…' });
  const answer = await ask(saveRecord, { type: offers, record: offer });
  Object.assign(save, { disabled: false, textContent: saveLabel });
  if (!answer.ok) return say('dmOfferMsg', answer.error || 'could not save the offer', 'late');
  // The offer names its listing, so it counts also where the link fails.
  await ask(linkRecords, { type: offers, action: 'link', fromId: answer.id, toId: listing.id });
  for (const key of ['buyer', 'buyerAgent']) await pointAt(answer.id, key, String(offer[key] ?? '').trim());
  form.closest('dialog')?.close();
  showToast({ kind: 'success', title: 'Offer recorded', msg: `${offer['buyer']} · ${fmtAmount(offer['offerAmount'])}` });
  await on._entityDetailRefresh();
}

export function _dmNewOffer(type: string, id: string): void {
  const listing = on._entityDetailState?.id === id ? on._entityDetailState.record : { id };
  const cell = (name: string, label: string, more: { type?: string; value?: string } = {}): Html =>
    field({ name, label, over: true, ...more });
  const dialog = openDialog({
    title: 'New offer',
    width: 520,
    body: html`<div class="form wide">${cell('buyer', 'Buyer')}${cell('buyerAgent', 'Buyer’s agent')}
        ${cell('offerAmount', 'Offer amount')}${cell('offerDate', 'Offered on', { type: 'date', value: _zvTodayLocal() })}
        ${select({ name: 'offerStatus', label: 'Status', over: true, choices: ['Submitted', 'Countered', 'Accepted', 'Rejected', 'Withdrawn'] })}
        ${select({ name: 'financingType', label: 'Financing', over: true, choices: [{ value: '', label: 'Not known' }, 'Conventional', 'Cash', 'FHA', 'VA', 'Other'] })}
        ${cell('downPayment', 'Down payment')}${cell('earnestMoney', 'Earnest money')}
        ${cell('sellerCredits', 'Credits asked of the seller')}${cell('closingDateRequested', 'Closing date asked for', { type: 'date' })}
        ${textArea({ name: 'notes', label: 'Terms and notes', over: true })}
      </div><p class="offer-ticks"><span class="muted">Subject to</span>${Object.entries(contingencies).map(([name, label]) => checkbox({ name, label, checked: true }))}</p>
      <p id="dmOfferMsg" role="alert"></p>`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: saveLabel, kind: 'primary', more: { type: 'submit' } }),
    ],
  });
  keepsTyped(dialog, () => changedFields(dialog).size > 0);
  // Who pays cash waits for no loan.
  dialog.querySelector<HTMLSelectElement>('[name=financingType]')?.addEventListener('change', ({ target }) => {
    dialog.querySelector<HTMLInputElement>('[name=financingContingency]')!.checked = (target as HTMLSelectElement).value !== 'Cash';
  });
  dialog.querySelector('form')?.addEventListener('submit', (sent) => {
    sent.preventDefault();
    void record(sent.target as HTMLFormElement, type, listing);
  });
}
