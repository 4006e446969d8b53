import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import { statCells } from '../../band/stats.ts';
import { _cardCoreRows } from '../../details/core-rows.ts';
import { detailsView } from '../../details/view.ts';
import { makeContext } from '../../draw/context.ts';
import type { Designing } from '../state.ts';

/** Draws with an arrangement that is not stored yet. */
function asDesigned(type: string, design: CardDesign, draw: () => Html): Html {
  const stored = on._zvCoreCardL;
  on._zvCoreCardL = { ...stored, [type]: design };
  try {
    return draw();
  } finally {
    on._zvCoreCardL = stored;
  }
}

/** The card of the open record as it would look, as wide as it usually is. */
export function preview({ type, core, L }: Designing): Html {
  const page = on._entityDetailState;
  const state = page?.type === type ? page : { type, id: '', record: { id: '' } };
  return asDesigned(type, L, () => {
    const stats = statCells(state);
    const body = core
      ? html`<dl class="facts">${_cardCoreRows(state)}</dl>${on._zvCoreDesign(type, state.record)?.body}`
      : detailsView(makeContext(state));
    return html`<h3>Preview</h3><div class="card"><header><h2>Details</h2></header>${stats.length > 0 && html`<dl class="slim">${stats}</dl>`}<div class="card-body">${body}</div></div>`;
  });
}
