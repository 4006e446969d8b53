import { ask, noServer } from '#core/page/ask.ts';
import { call, checked, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, openDialog, pill } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { TableName } from '#core/shared/records.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { type CandidateDeal, type Counts, findDeals, linkDeals } from '../../shared/competitor.ts';

interface Found {
  type: TableName;
  id: string;
  list: CandidateDeal[];
  /** The ids of the deals to link. */
  pick: Set<string>;
}
/** The last search for past deals. */
export let _CFD: Found | null = null;

const why = ({ error }: { error: string }): string => (error && error !== noServer ? error : 'unknown error');

/** Searches past deals that mention a competitor, and lets the user pick those it was met in. */
export async function _crFindDeals(type: string, id: string): Promise<void> {
  document.getElementById('crMenu')?.hidePopover();
  const competitor = { type: type as TableName, id };
  const answer = await ask(findDeals, competitor);
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not search', msg: why(answer) });
  const { name, candidates, alreadyLinked } = answer;
  if (!candidates.length) {
    const msg = alreadyLinked ? `${alreadyLinked} already linked.` : 'Nothing in a deal name, its notes or its summary matched.';
    return void on.showToast({ kind: 'info', title: `No past deals mention ${name || 'this competitor'}`, msg });
  }
  // Decided deals are the ones that move the win rate.
  _CFD = { ...competitor, list: candidates, pick: new Set(candidates.filter(({ outcome }) => outcome).map((deal) => deal.id)) };
  on._cfdPaint();
}

function row({ id, name, company, stage, closeDate, outcome }: CandidateDeal): Html {
  const detail = [company, stage, nearDay(closeDate)].filter(Boolean).join(' · ');
  const words = html`<span class="two"><span><span class="cut">${name || '(unnamed deal)'}</span>${outcome && pill(outcome, outcome === 'won' ? 'green' : 'red')}</span><span class="cut">${detail}</span></span>`;
  const box = { type: 'checkbox', class: 'chk', checked: _CFD?.pick.has(id) ?? false, onchange: call('_cfdPick', id, checked) };
  return html`<label class="li can-press"><input${attributes(box)} />${words}</label>`;
}

const linkLabel = (count: number): string => (count ? `Link ${counted(count, 'deal')}` : 'Link deals');

export function _cfdPaint(): void {
  if (!_CFD) return;
  const { list, pick } = _CFD;
  openDialog({
    id: 'cfdOv',
    title: 'Past deals that mention them',
    width: 560,
    body: html`${list.map(row)}`,
    actions: button({ label: linkLabel(pick.size), kind: 'primary', disabled: !pick.size, press: call('_cfdLink'), more: { id: 'cfdGo' } }),
  });
}

export function _cfdPick(id: string, picked: boolean): void {
  if (picked) _CFD?.pick.add(id);
  else _CFD?.pick.delete(id);
  const go = document.querySelector<HTMLButtonElement>('#cfdGo');
  const count = _CFD?.pick.size ?? 0;
  if (go) Object.assign(go, { disabled: !count, textContent: linkLabel(count) });
}

function tally(counts: Counts | undefined): string {
  if (!counts) return 'Counts updated.';
  const { faced, won, lost, winRate } = counts;
  return `${faced} faced · ${won} won · ${lost} lost${winRate === undefined ? '' : ` · ${winRate}% win rate`}`;
}

export async function _cfdLink(): Promise<void> {
  if (!_CFD?.pick.size) return;
  const { type, id, pick } = _CFD;
  document.querySelector<HTMLDialogElement>('#cfdOv')?.close();
  const answer = await ask(linkDeals, { type, id, oppIds: [...pick] });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not link', msg: answer.error || 'unknown error' });
  const { linked, counts } = answer;
  on.showToast({
    kind: 'success',
    title: `Linked ${counted(linked, 'deal')}`,
    msg: `${tally(counts)} Run Research to fold what they say into the profile.`,
  });
  const state = on._entityDetailState;
  const again = state ? await ask(oneRecord, { type, id }) : undefined;
  if (!again?.ok || !again.record.id || on._entityDetailState?.id !== id) return;
  on._entityDetailState.record = again.record;
  await on._entityDetailRefresh();
}
