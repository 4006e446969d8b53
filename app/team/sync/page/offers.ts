// The accounts that colleagues offer, on the page of shared accounts.
import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, logoTile, row, sectionHead } from '#core/page/kit.ts';
import { rememberFolds } from '#core/page/open-folds.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { readOffers, settleOffer, type Offered } from '../shared/routes.ts';
import { _rsPanelRender } from './settings/panel.ts';

function offerRow({ root, label, from, count, at, status }: Offered): Html {
  const act = (words: string, action: string, follow = false, kind?: 'line'): Html =>
    button({ label: words, small: true, ...(kind && { kind }), press: call('_rsOfferAct', root, action, follow, element) });
  const more = `${counted(count, 'change')} from ${from.label}`;
  const answers =
    status === 'ignored'
      ? act('Restore', 'restore')
      : html`${act('Accept', 'accept', false, 'line')}${!from.followed && act('Accept and follow', 'accept', true)}${act('Park', 'ignore')}`;
  return row({ mark: logoTile({ name: label }), title: label, detail: more, figure: nearDay(at), actions: answers });
}

/** The user came for them, and they stand below all zones. */
let isLookedFor = false;

export function _rsOffersLook(): Promise<void> {
  isLookedFor = true;
  return on._saBackToList();
}

/** Draws them into their place on the page, which takes no room while there are none. */
export async function _rsOffersRender(): Promise<void> {
  if (!document.getElementById('rsOffersMount')) return;
  const answer = await ask(readOffers, {});
  const { offers, ignored } = answer.ok ? answer : { offers: [], ignored: [] };
  const parked =
    ignored.length > 0 && html`<details><summary>${counted(ignored.length, 'parked account')}</summary>${ignored.map(offerRow)}</details>`;
  const unfoldAgain = rememberFolds(document.getElementById('rsOffersMount'));
  drawInto(
    'rsOffersMount',
    html`${offers.length > 0 && html`${sectionHead({ title: 'Offered by your team', count: offers.length })}${offers.map(offerRow)}`}${parked}`,
  );
  unfoldAgain();
  if (isLookedFor) document.getElementById('rsOffersMount')?.scrollIntoView({ block: 'center' });
  isLookedFor = false;
}

export async function _rsOfferAct(root: string, action: string, follow: boolean, pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  const answer = await ask(settleOffer, { root, action, follow });
  if (!answer.ok) {
    pressed.disabled = false;
    return void on.showToast({ kind: 'error', title: 'Offer', msg: answer.error || 'could not do that' });
  }
  const title = { accepted: 'Accepted', ignored: 'Parked', offered: 'Restored' }[answer.status];
  const added = `${counted(answer.applied ?? 0, 'record')} added${follow ? ' — and you now follow them' : ''}.`;
  on.showToast({ kind: 'success', title, ...(answer.status === 'accepted' && { msg: added }) });
  await _rsOffersRender();
  if (document.getElementById('rsPanelMount')) await _rsPanelRender();
}
