import { html, type Html } from '#core/page/html.ts';

/** Bold words, as models write them. */
function line(text: string): Html {
  return html`${text.split(/\*\*(.+?)\*\*/).map((part, at) => (at % 2 ? html`<b>${part}</b>` : part))}`;
}

/** An answer as models write it: paragraphs, headings, lists and bold words. */
export function answerText(text: string): Html {
  const blocks: Html[] = [];
  let items: Html[] = [];
  const endList = (): void => {
    if (items.length) blocks.push(html`<ul>${items}</ul>`);
    items = [];
  };
  for (const raw of text.split('\n')) {
    const [, item] = /^\s*[-*•]\s+(.+)/.exec(raw) ?? [];
    if (item) {
      items.push(html`<li>${line(item)}</li>`);
      continue;
    }
    endList();
    const [, heading] = /^#+\s+(.+)/.exec(raw) ?? [];
    if (heading) blocks.push(html`<h4>${line(heading)}</h4>`);
    else if (raw.trim()) blocks.push(html`<p>${line(raw.trim())}</p>`);
  }
  endList();
  return html`<div class="answer">${blocks}</div>`;
}
