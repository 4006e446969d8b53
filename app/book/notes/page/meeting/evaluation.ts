import { html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import { _flatItem, _noteEvalHeadClean, itemTexts } from '../../shared/evaluation.ts';
import type { Note } from '../../shared/note.ts';

const nothingSaid =
  'Nothing about pricing, quoting or the numbers needed to quote was found in this transcript. If it was discussed, the evaluation missed it — re-run it, or check how much of the transcript was read below.';

/** What is open on pricing, or that nothing was found; an evaluation from before pricing had its line says neither. */
export function _noteEvalPricingHtml({ aiOpenPricing, aiCustomerActions }: Note): Html | '' {
  const open = _flatItem(aiOpenPricing);
  if (!open && !Array.isArray(aiCustomerActions)) return '';
  return html`<h4>Pricing &amp; commercials</h4><p class="${open ? '' : 'muted'}">${open || nothingSaid}</p>`;
}

function list(label: string, items: unknown): Html | '' {
  const texts = itemTexts(items);
  return texts.length ? html`<h4>${_noteEvalHeadClean(label)}</h4><ul>${texts.map((text) => html`<li>${text}</li>`)}</ul>` : '';
}

/** What an AI made of a meeting; nothing until it was asked. */
export function evaluationOf(note: Note): Html | '' {
  if (!note.aiEvaluation) return '';
  return html`<section class="evaluation">
    <h3>${icon('sparkle', 's')}What came out of it</h3>
    <p class="note-text">${note.aiEvaluation}</p>
    ${list('Highlights', note.aiHighlights)}${list('Next steps', note.aiNextSteps)}${list('They will', note.aiCustomerActions)}
    ${_noteEvalPricingHtml(note)}${note.aiRead && html`<p class="muted">${note.aiRead}</p>`}
  </section>`;
}
