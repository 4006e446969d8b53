import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { html, type Html } from '#core/page/html.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import type { Refused } from '#core/shared/route.ts';
import { type Rendered, renderProposal } from '../../shared/proposal.ts';
import { moneyOf, type Totals } from '../../shared/totals.ts';
import { _PP } from './state.ts';

function totalsLine(totals: Totals): Html {
  const { net, discountTotal, contractTotal, months } = totals;
  const money = moneyOf(totals);
  const discount = discountTotal !== 0 && ` · discount ${money(discountTotal)}`;
  return html`Net <b>${money(net)}</b>${discount}${contractTotal !== 0 && ` · contract ${money(contractTotal)} over ${months} months`}`;
}

function show(answer: Rendered | Refused): void {
  const frame = document.querySelector<HTMLIFrameElement>('#ppFrame');
  if (!_PP || !frame) return;
  // What can't be rendered must not be copied as it stood before.
  _PP.html = answer.ok ? answer.html : '';
  drawInto('ppTotals', answer.ok ? totalsLine(answer.totals) : html`<span class="late">${answer.error || 'render failed'}</span>`);
  drawInto('ppWarn', html`${answer.ok && answer.warnings.map((warning) => html`<li>${warning}</li>`)}`);
  // A bare page: the buyer's mail program has none of the app's styles either. Beside the form it is shrunk until its totals show.
  const shrunk = [600, 500, 420].map((width) => `@media (width<${width}px){body{zoom:${(width / 700).toFixed(2)}}}`).join('');
  if (answer.ok)
    frame.srcdoc = `<!doctype html><meta charset="utf-8"><style>${shrunk}</style><body style="margin:16px;background:#fff">${answer.html}</body>`;
}

const rendered = (oppId: string): Promise<Rendered | Refused> =>
  ask(renderProposal, { oppId, lines: _PP?.lines ?? [], opts: _PP?.opts ?? {} });
const previews = typedSearch(260, rendered, show);

/** The document of the lines as they stand, also before the preview has caught up with the typing; empty where there is none. */
export async function documentNow(): Promise<string> {
  if (!_PP || _PP.html) return _PP?.html ?? '';
  const answer = await rendered(_PP.oppId);
  return answer.ok ? answer.html : '';
}

/** Asks the server for the document of the lines as they stand, once the typing pauses. */
export function _ppPreview(): void {
  if (!_PP) return;
  _PP.html = '';
  previews.search(_PP.oppId);
}

export function cancelPreview(): void {
  previews.cancel();
}
