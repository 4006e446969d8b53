import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { changeDeal, CUTS, cutsOf, dealMoney, repurpose, type DealMoney } from '../shared/creator.ts';
import { drawCuts, drawDeal } from './cards.ts';

const card = (marker: string, id: string): HTMLElement | null => document.querySelector(`[data-${marker}="${CSS.escape(id)}"]`);

async function change(id: string, patch: object, title: string): Promise<DealMoney | undefined> {
  const answer = await ask(changeDeal, { id, patch: { ...patch } });
  if (!answer.ok) return void showToast({ kind: 'error', title, msg: answer.error });
  return answer.money;
}

function show(id: string, money: DealMoney): void {
  const place = card('crdeal', id);
  if (place) place.outerHTML = drawDeal(id, money).text;
  // The card of what is due has the same ticks, and the next one is counted from those beside it.
  const due = card('crdue', id);
  for (const { i, done } of money.deliverables) {
    const box = due?.querySelector<HTMLInputElement>(`[data-cdi="${i}"]`);
    if (box) box.checked = done;
  }
}

/** What is done of each deal whose ticks are on their way: the answer to an earlier one doesn't know the later. */
const ticking = new Map<string, Set<number>>();

export async function _crDeliv(dealId: string, box: HTMLInputElement): Promise<void> {
  const ticked = box.closest('[data-crdeal], [data-crdue]')?.querySelectorAll<HTMLElement>('[data-cdi]:checked') ?? [];
  const positionOf = ({ dataset }: HTMLElement): number => Number(dataset['cdi']);
  const done = new Set(ticking.get(dealId) ?? [...ticked].map(positionOf));
  if (box.checked) done.add(positionOf(box));
  else done.delete(positionOf(box));
  ticking.set(dealId, done);
  const money = await change(dealId, { deliverablesDone: [...done] }, 'Deliverables');
  if (!money) box.checked = !box.checked;
  if (ticking.get(dealId) !== done) return;
  ticking.delete(dealId);
  if (money) show(dealId, money);
}

export async function _crDealMark(dealId: string, as: string): Promise<void> {
  const isPaid = as === 'paid';
  let patch: object = { status: 'Invoiced', invoiceDate: _zvTodayLocal() };
  if (isPaid) {
    const now = await ask(dealMoney, { id: dealId });
    patch = { status: 'Paid', ...(now.ok && { paidSoFar: String(now.money.rate || now.money.paid || 0) }) };
  }
  const money = await change(dealId, patch, 'Deal');
  if (!money) return;
  show(dealId, money);
  showToast({ kind: 'success', title: isPaid ? 'Marked paid' : 'Marked invoiced' });
  await on._entityDetailRefresh();
}

const paper = { border: '#e5e7eb', dim: '#6a7285', muted: '#6a7285', text: '#1a1f2b', surface2: '#f1f3f7' };

/** The drawn kit as a page of its own, which looks the same outside the app. */
function kitPage(channelId: string): string {
  const kit = card('crkit', channelId)?.cloneNode(true) as HTMLElement | undefined;
  if (!kit) return '';
  // A mail that it is pasted into drops the styles, and would show the app's own buttons to a brand.
  for (const one of kit.querySelectorAll('button')) one.remove();
  const colours = Object.entries(paper)
    .map(([name, colour]) => `--${name}:${colour}`)
    .join(';');
  return `<!doctype html><html><head><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>Media kit</title><style>
:root{${colours}}body{margin:0;padding:32px;background:#fff;color:#1a1f2b;font:15px/1.5 system-ui,sans-serif}
.kit{max-width:720px;margin:0 auto}small{display:block;color:#6a7285}
.creator-figures{display:flex;gap:32px}.creator-figures b{font-size:24px}
</style></head><body><div class="kit">${kit.outerHTML}</div></body></html>`;
}

export async function _crKitCopy(channelId: string): Promise<void> {
  const page = kitPage(channelId);
  if (!page) return;
  try {
    await navigator.clipboard.writeText(page);
    showToast({ kind: 'success', title: 'Media kit copied as HTML' });
  } catch {
    showToast({ kind: 'error', title: 'Could not copy', msg: 'Open it as a page and save from there.' });
  }
}

export function _crKitOpen(channelId: string): void {
  const page = kitPage(channelId);
  if (page) window.open(URL.createObjectURL(new Blob([page], { type: 'text/html' })), '_blank', 'noopener');
}

export async function _crCuts(pieceId: string, press?: Event): Promise<void> {
  // The second half of a double click meets the card that the first one drew anew.
  if (press instanceof MouseEvent && press.detail > 1) return;
  const answer = await ask(repurpose, { id: pieceId });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Cuts', msg: answer.error });
  const cuts = await ask(cutsOf, { id: pieceId });
  const place = card('crcuts', pieceId);
  if (place && cuts.ok) place.outerHTML = drawCuts(pieceId, cuts).text;
  const { length } = answer.made;
  if (!length) return void showToast({ kind: 'info', title: 'All five cuts are planned already' });
  showToast({ kind: 'success', title: length === CUTS.length ? 'Five cuts planned' : `${counted(length, 'cut')} planned` });
}
