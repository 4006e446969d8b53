import { attributes, html, trusted, type Html } from '#core/page/html.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { accountName } from './account-name.ts';
import { partsOf, people, when, type Part } from './facts.ts';

const pricing = { label: 'Pricing & commercials', colour: '#6d28d9' };

/** A page of paper has its own look, whatever theme the app wears. */
const look = trusted(`
  body { font: 12.5px/1.55 system-ui, -apple-system, "Segoe UI", sans-serif; color: #111827; margin: 0; }
  @page { margin: 36px 44px; }
  h1 { font-size: 20px; margin: 0 0 2px; }
  h2 { font-size: 14px; margin: 22px 0 8px; padding-bottom: 4px; border-bottom: 1px solid #e5e7eb; }
  h3 { font-size: 10.5px; letter-spacing: 0.07em; text-transform: uppercase; margin: 16px 0 4px; break-after: avoid; }
  p, ul { margin: 0 0 8px; }
  ul { padding-left: 18px; }
  .transcript { font-size: 11px; white-space: pre-wrap; overflow-wrap: anywhere; }
  footer { margin-top: 28px; font-size: 10px; color: #6b7280; }
`);

function withBreaks(text: string): Html[] {
  return text.split('\n').map((line, at) => html`${at > 0 && html`<br>`}${line}`);
}

function paragraphs(text: string): Html[] {
  const parts = text
    .replaceAll('\r\n', '\n')
    .trim()
    .split(/\n{2,}/);
  return parts.map((one) => html`<p>${withBreaks(one)}</p>`);
}

function heading({ label, colour }: Pick<Part, 'label' | 'colour'>): Html {
  return html`<h3${attributes({ style: `color:${colour}` })}>${label}</h3>`;
}

function list(part: Part): Html {
  return html`${heading(part)}<ul>${part.items.map((item) => html`<li>${item}</li>`)}</ul>`;
}

/** What came out of a meeting, as the inside of a page or of a mail. */
export function summaryHtml(note: Note): Html {
  const { aiEvaluation = '', aiOpenPricing = '' } = note;
  const about = ['Meeting summary', when(note), people(note).join(', ')].filter(Boolean).join(' · ');
  return html`<p style="color:#6b7280;font-size:12px;margin:0 0 10px">${about}</p>
    ${aiEvaluation.trim() && html`<h2>Summary</h2>${paragraphs(aiEvaluation)}`}
    ${partsOf(note).map(list)}
    ${aiOpenPricing.trim() && html`${heading(pricing)}${paragraphs(aiOpenPricing)}`}`;
}

/** A meeting as a page to print: what came out of it, and with `full` every word that was said. */
export function docHtml(note: Note, full: boolean): Html {
  const account = accountName();
  const title = [account, 'Meeting summary'].filter(Boolean).join(' — ');
  return html`<!doctype html><html lang="en"><head><meta charset="utf-8"><title>${title}</title><style>${look}</style></head>
    <body><h1>${account || 'Meeting'}</h1>${summaryHtml(note)}
    ${full && html`<h2>Full transcript</h2><div class="transcript">${textOf(note)}</div>`}
    <footer>From zovira — Quorvel.</footer></body></html>`;
}

export function plainSummary(note: Note): string {
  const { aiEvaluation = '', aiOpenPricing = '' } = note;
  const day = when(note);
  const title = [accountName(), 'Meeting summary'].filter(Boolean).join(' — ');
  const lines = [`${title}${day && ` (${day})`}`];
  if (aiEvaluation.trim()) lines.push('', aiEvaluation.trim());
  for (const { label, items } of partsOf(note)) lines.push('', `${label}:`, ...items.map((item) => `• ${item}`));
  if (aiOpenPricing.trim()) lines.push('', `${pricing.label}:`, aiOpenPricing.trim());
  return lines.join('\n');
}
