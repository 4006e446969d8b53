/** What waits for a yes, on the Automations page and in the chat dock alike. */
import { ask, noServer } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { gliding } from '#core/page/gliding.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, iconButton, openDialog, row } from '#core/page/kit.ts';
import { takeOff } from '#core/page/take-off.ts';
import { showToast } from '#core/page/toast.ts';
import { counted, grouped } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { isProposal, type Approval, type Proposal } from '#ai/agents/shared/proposal.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _DISMISS_REASONS, settleApproval, settleApprovals, type Settled } from '../shared/routes.ts';
import type { ActionResult } from '../shared/rule.ts';
import { _zvPendViewBits, plainId } from './pending-view.ts';

function effectOf({ preview, action }: Proposal): string {
  const of = (field: string, most = Infinity): string => {
    const text = firstText(preview ?? {}, field);
    // A cut address would read as somebody else's.
    return text.length > most ? `${text.slice(0, most)}…` : text;
  };
  switch (preview?.kind) {
    case 'email':
      return `sends ${phrase('“', of('subject', 70), '”') || 'the drafted email'}${phrase(' to ', of('to', 60))}`;
    case 'companies':
      return `saves ${counted([preview['companies'] ?? []].flat().length, 'company', 'companies')} as a target list`;
    case 'tune':
      return `saves the rewritten copy${preview['test'] ? ' as an A/B test' : ''}`;
    case 'abcall':
      return `makes ${of('winner') || 'the winner'} the version everyone gets`;
    case 'field':
      return `sets ${of('field') ? labelOf(of('field')) : 'the field'}`;
    default:
      return action?.type === 'send_draft' ? 'sends the drafted email' : '';
  }
}

export function _qvlPendBits(proposal: Proposal): { head: Html; sub: Html } {
  const { title, who, why, preview, action } = proposal;
  const tasks = (preview?.tasks ?? action?.tasks)?.length;
  const effects = [effectOf(proposal), tasks && `adds ${counted(tasks, 'task')}`].filter(Boolean).join(' and ');
  const approving = effects ? `Approving ${effects}.` : 'Review it to see what approving does.';
  return {
    head: title ? html`<b>${title}</b>` : html`Quorvel agents: ${who}`,
    sub: html`${phrase('', why?.[0]?.slice(0, 140), ' · ')}${approving} Nothing happens until you approve.`,
  };
}

export function _autoApprovalRow(waiting: Approval): Html {
  const { id } = waiting;
  const { head, sub } = isProposal(waiting) ? _qvlPendBits(waiting) : _zvPendViewBits(waiting);
  const label = isProposal(waiting) ? waiting.title : (waiting.view?.head ?? '');
  // An agent's mail is approved where it can be read.
  const act = isProposal(waiting)
    ? { label: 'Review', press: call('_qvlOpenItem', id) }
    : { label: 'Approve', press: call('_autoPendingAct', id, false) };
  return row({
    title: html`<span class="cut">${head}</span>`,
    detail: html`<span>${sub}</span>`,
    actions: html`${button({ ...act, small: true, kind: 'line' })}${iconButton({ label: `Dismiss ${label}`, icon: 'close', small: true, press: call('_autoDismissAsk', id, label) })}`,
    more: { class: 'li whole' },
  });
}

const shownOfRule = 3;

/** What one rule asks or did for many records: the first few, and the others folded away. */
export function foldedRows<Row>(ruleName: string, rows: readonly Row[], draw: (one: Row) => Html): Html {
  const rest = rows.slice(shownOfRule, 100);
  return html`${rows.slice(0, shownOfRule).map(draw)}
  ${rest.length > 0 && html`<details><summary>${rows.length - shownOfRule} more of “${ruleName}”</summary>${rest.map(draw)}</details>`}`;
}

/** One press for all that a rule asks of many records. What can't be undone is still read one by one. */
function manyOf(waiting: readonly Approval[], draw: (one: Approval) => Html): Html {
  const [{ ruleName = 'Automation', view } = {}, ids] = [waiting[0], waiting.map(({ id }) => id)];
  const example = `${view?.head ?? ruleName}: ${view?.sub ?? ''}`;
  return html`${row({
    title: html`<b class="cut">${ruleName}</b>`,
    detail: `asks for ${grouped(waiting.length)} records`,
    actions: html`${button({ label: `Approve all ${grouped(ids.length)}`, small: true, kind: 'line', press: call('_autoApproveAll', ids, example, element) })}
      ${iconButton({ label: `Dismiss all ${grouped(ids.length)} of ${ruleName}`, icon: 'close', small: true, press: call('_autoDismissAsk', ids, ruleName) })}`,
    more: { class: 'li whole' },
  })}
  ${foldedRows(ruleName, waiting, draw)}`;
}

/** The list of what waits, in its order; what one rule asks stands together. */
export function _autoApprovalList(waiting: readonly Approval[], draw: (one: Approval) => Html = _autoApprovalRow): Html[] {
  const asker = (one: Approval): string => (isProposal(one) || one.kind || !one.ruleId ? one.id : `rule ${one.ruleId}`);
  return [...Map.groupBy(waiting, asker).values()].map((own) => (own.length > 1 ? manyOf(own, draw) : draw(own[0]!)));
}

export async function _qvlOpenItem(id: string): Promise<void> {
  await on._qvlTab('waiting');
  const found = document.querySelector(`#qvlMount [data-pid="${plainId(id)}"]`);
  found?.scrollIntoView({ behavior: gliding(), block: 'center' });
  const ring = { boxShadow: '0 0 0 2px var(--accent)' };
  found?.animate([ring, ring], 2400);
}

export function resultWords(results: readonly ActionResult[] = []): string {
  return results.map(({ type, ok, note }) => `${note || type}${ok ? '' : ' (failed)'}`).join(', ');
}

function announce({ merged, said, open, results = [] }: Settled): void {
  const opening = (label: string, type: string, id: string | undefined): object =>
    id ? { actionLabel: `${label} ↗`, onclickJs: call('_openEntityPage', plainId(type), plainId(id)) } : {};
  if (merged) {
    const { count, keptName, type, keepId } = merged;
    const told = { title: `Merged ${count} into ${keptName || 'one record'}`, msg: 'A note marking the merge is on their record.' };
    showToast({ kind: 'success', ...told, duration: 8000, ...opening(`Open ${keptName || 'the record'}`, type || 'contact', keepId) });
  } else if (said)
    showToast({ kind: 'success', title: said, duration: 9000, ...opening(open?.label || 'Open', open?.type ?? '', open?.id) });
  else {
    const failed = results.filter(({ ok }) => !ok).length;
    const isUndone = failed > 0 && failed === results.length;
    showToast({
      kind: isUndone ? 'error' : failed ? 'warning' : 'success',
      title: isUndone ? 'Could not run' : 'Ran',
      msg: resultWords(results),
    });
  }
}

async function settle(id: string, dismiss: boolean, reason: string): Promise<void> {
  const answer = await ask(settleApproval, { op: 'pending', id, dismiss, reason });
  if (answer.ok && answer.draftId) {
    showToast({ kind: 'info', title: 'Not sent yet', msg: `${answer.said}.` });
    await on._inboxOpenDraft(answer.draftId);
  } else if (answer.ok && !dismiss) announce(answer);
  else if (!answer.ok && answer.error !== noServer) showToast({ kind: 'error', title: answer.error || 'Could not run' });
  if (on._ZV_DOCK.view === 'automations') on._zvDockRenderAutomations();
  await on._engLoad();
}

async function settleMany(ids: readonly string[], dismiss: boolean, reason = ''): Promise<void> {
  const answer = await ask(settleApprovals, { op: 'pendingAll', ids: [...ids], dismiss, reason });
  if (!answer.ok && answer.error !== noServer) showToast({ kind: 'error', title: answer.error || 'Could not run' });
  if (answer.ok && (!dismiss || answer.failed.length)) {
    const { done, failed, idle = [] } = answer;
    const why = (said: string, reasons: readonly string[]): string =>
      reasons.length ? `${said}: ${[...new Set(reasons)].slice(0, 3).join('; ')}` : '';
    const msg = [why(`${failed.length} could not be`, failed), why(`Nothing was done for ${idle.length}`, idle)].filter(Boolean).join('. ');
    showToast({
      kind: failed.length ? 'warning' : 'success',
      title: `${dismiss ? 'Dismissed' : 'Approved'} ${grouped(done)} of ${grouped(ids.length)}`,
      msg,
    });
  }
  if (on._ZV_DOCK.view === 'automations') on._zvDockRenderAutomations();
  await on._engLoad();
}

export async function _autoApproveAll(ids: readonly string[], example: string, pressed: HTMLButtonElement): Promise<void> {
  const lines = ['It acts on each of these records at once. The first of them:', example];
  if (!(await on.showConfirm(`Approve all ${grouped(ids.length)}?`, lines, 'Approve'))) return;
  const done = atWork(pressed, 'Working…');
  await takeOff(ids.join(), () => settleMany(ids, false)).finally(done);
}

export function _autoPendingAct(id: string, dismiss: boolean, reason: string = ''): Promise<void> {
  return dismiss ? settle(id, dismiss, reason) : takeOff(id, () => settle(id, dismiss, reason));
}

/** Asks once, for one that waits or for several. */
export function _autoDismissAsk(id: string | readonly string[], label = ''): void {
  const choice = ({ key, label: words, hint }: (typeof _DISMISS_REASONS)[number]): Html =>
    row({ title: html`<b>${words}</b>`, detail: hint, press: call('_autoDismissPick', id, key) });
  openDialog({
    id: 'autoDismissAsk',
    title: 'Why are you dismissing this?',
    width: 440,
    body: html`${label && html`<p>“${label.slice(0, 90)}”</p>`}
      <p class="muted">Telling it why turns a rejection into something the rules can be fixed from.</p>
      <div>${_DISMISS_REASONS.map(choice)}</div>`,
    actions: button({ label: 'Dismiss without saying', small: true, kind: 'quiet', press: call('_autoDismissPick', id, '') }),
  });
}

export function _autoDismissPick(id: string | readonly string[], key: string): Promise<void> {
  document.querySelector<HTMLDialogElement>('#autoDismissAsk')?.close();
  return typeof id === 'string' ? _autoPendingAct(id, true, key) : settleMany(id, true, key);
}
