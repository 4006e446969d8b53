import { on } from '#core/page/handlers.ts';
import { heightOf, peersOf } from '../../shared/grid.ts';
import { cardKey, isPages } from '../../shared/layout.ts';
import { _lmEnsureXY, _lmPushDown, _lmSettleUp } from '../../shared/placing.ts';
import { _cdcFoldToggle } from '../draw/fold.ts';
import { keepArranged } from './edits.ts';

const rowPitch = 88;
const rowGap = 12;
const most = 24;

/** Makes the card around a button as tall as what it holds, or takes it back to the height it had. */
export async function _cardGrowToggle(btn: HTMLElement): Promise<void> {
  const card = btn.closest<HTMLElement>('.card');
  const key = card?.dataset['edkey'];
  const layout = on._entityDetailState?.layout;
  const entry = key ? layout?.find((one) => !isPages(one) && cardKey(one) === key) : undefined;
  if (!card || !layout || !entry) return;
  const fold = card.querySelector<HTMLElement>('.fold[aria-expanded=false]');
  if (fold) _cdcFoldToggle(fold);
  const page = entry.page ?? '';
  const peers = peersOf(layout, entry);
  _lmEnsureXY(peers, page);
  const now = heightOf(entry.h);
  if (entry._hWas !== undefined) {
    entry.h = heightOf(entry._hWas);
    delete entry._hWas;
    _lmSettleUp(peers, page);
  } else {
    const wanted = Math.ceil((contentHeight(card) + rowGap) / rowPitch);
    entry._hWas = now;
    entry.h = Math.min(most, wanted > now ? wanted : now + 4);
    _lmPushDown(peers, entry, page);
  }
  await keepArranged();
}

/** What the card would need to show everything: its body scrolls what doesn't fit. */
function contentHeight(card: HTMLElement): number {
  const body = card.querySelector<HTMLElement>('[data-cardbody]');
  return card.scrollHeight + (body ? body.scrollHeight - body.clientHeight : 0);
}
