import { html, type Html } from '#core/page/html.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { Proposal } from '../shared/proposal.ts';
import type { Rollup } from '../shared/runs.ts';

const clock = localFormat('en-US', { hour: 'numeric', minute: '2-digit' });

/** How long ago the agents did something; empty for a time that can't be read. */
export function agentsAgo(at: string | undefined): string {
  const time = Date.parse(at ?? '');
  if (Number.isNaN(time)) return '';
  const minutes = (Date.now() - time) / 60_000;
  if (minutes < 2) return 'just now';
  if (minutes < 60) return `${Math.round(minutes)} min ago`;
  return Math.round(minutes / 60) < 24 ? `${Math.round(minutes / 60)} h ago` : `${nearDay(at)} ${clock.format(time)}`;
}

const hows: { readonly [how: string]: string } = {
  auto: 'done without asking',
  edited: 'sent after editing',
  eml: 'to your mail app (.eml)',
};
const statuses: { readonly [status: string]: string } = { ran: 'approved', superseded: 'duplicate, cleared' };

export function doneLabel({ how = '', status = 'pending' }: Pick<Proposal, 'how' | 'status'>): string {
  return (status === 'ran' && hows[how]) || statuses[status] || status;
}

export function worthHtml(worth: Rollup | { ok: false }): Html {
  if (!worth.ok) return html`Not available.`;
  if (!worth.count) return html`Nothing done yet this week. Approve what is waiting and it lands here.`;
  const parts = Object.values(worth.byKind).map(({ count, label }) => `${label} ${count}`);
  // A minute or two would read as 0 hours.
  const saved = worth.hours > 0 && html` — about <b>${worth.hours} ${worth.hours === 1 ? 'hour' : 'hours'}</b> saved`;
  return html`This week: ${parts.join(' · ')}${saved}.`;
}
