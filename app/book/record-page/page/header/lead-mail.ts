import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { counted } from '#core/shared/counted.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { trackingSummary, type TrackingSummary } from '#outreach/tracking/shared/tracking.ts';
import { leadAge } from '../marks/age.ts';
import { openRecord, type PageState } from '../page-state.ts';

type Known = Partial<Pick<TrackingSummary, 'sends' | 'opens' | 'clicks'>>;
/** What became of the mail to each lead, and when that was asked for; without a summary while the first answer is out. */
const summaries = new Map<string, { askedAt: number; summary?: Known }>();
/** A window stays open for days, and leads open their mail meanwhile. */
const freshFor = 60_000;

function wordsOf({ sends = 0, opens = 0, clicks = 0 }: Known): [opens: string, rest: string] {
  return sends ? [String(opens), `${counted(clicks, 'click')} · ${sends} sent`] : ['—', 'nothing sent yet'];
}

async function read(id: string): Promise<void> {
  const [known, askedAt] = [summaries.get(id)?.summary, performance.now()];
  summaries.set(id, { askedAt, ...(known && { summary: known }) });
  const answer = await ask(trackingSummary, { entityType: 'lead', entityId: id });
  const summary: Known = answer.ok ? answer : (known ?? {});
  summaries.set(id, { askedAt, summary });
  const [opens, rest] = wordsOf(summary);
  for (const value of document.querySelectorAll(`[data-ld-trk="${CSS.escape(id)}"]`)) {
    value.textContent = opens;
    const last = value.closest('[data-rc-stat]')?.lastElementChild;
    if (last && last !== value) last.textContent = rest;
  }
}

/** The stats of a lead that are not fields: what became of the mail to them, and how long they have been waiting. */
export function leadStats(record: Fields): Html {
  const id = firstText(record, 'id');
  if (!(performance.now() - (summaries.get(id)?.askedAt ?? -Infinity) < freshFor)) void read(id);
  const summary = summaries.get(id)?.summary;
  const [opens, rest] = summary ? wordsOf(summary) : ['', ''];
  const age = leadAge(record['createdAt']);
  return html`<div data-rc-stat="1"><dt>Mail opens</dt><dd class="num" data-ld-trk="${id}">${opens}</dd><dd class="sub">${rest}</dd></div>
    ${age && html`<div data-rc-stat="1"><dt>Came in</dt><dd><span class="cut">${age}</span></dd></div>`}`;
}

/** Offers to write to the lead. */
export function leadButton({ type, id }: Pick<PageState, 'type' | 'id'>): Html | '' {
  return type === 'lead' ? button({ label: 'Email', icon: 'mail', press: call('_zvLeadEmail', id) }) : '';
}

/** Has the lead's mail counted anew when the page is next drawn. */
export function _zvLeadTrkReset(id: string): void {
  summaries.delete(id);
}

/** Writes to the lead. */
export async function _zvLeadEmail(id: string): Promise<void> {
  const open = openRecord();
  const to = open?.type === 'lead' && open.id === id ? firstText(open.record, 'email') : '';
  try {
    await on._mailCompose({ to, subject: '', source: 'lead_page', onSent: () => void read(id) });
  } catch (error) {
    on.showToast({ kind: 'error', title: 'The email could not be opened', msg: (error as Error).message });
  }
}
