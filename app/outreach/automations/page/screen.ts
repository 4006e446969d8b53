/** The Automations tab of the settings. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, checked, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, icon, iconButton, isIcon, openDialog, pill, row, sectionHead, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { capital } from '#core/shared/capital.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { Refused } from '#core/shared/route.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import {
  automations,
  deleteRule,
  engagementSignals,
  hotList,
  ranWords,
  runRule,
  testRule,
  toggleRule,
  type Behaviour,
  type DryRun,
} from '../shared/routes.ts';
import { _isFieldSweepRule, isDuplicateSweep, type Rule, type Run } from '../shared/rule.ts';
import { _autoApprovalList, foldedRows, resultWords } from './approvals.ts';
import { resumeBuilder } from './builder.ts';
import { _autoData, _autoFlowHtml, _autoTrigLabel, _engScopeHtml, goneFrom, keepData, startOfRule } from './picture.ts';
import { _engRenderHot, _engRenderSignals, fill } from './signals.ts';
import { families, familyOf, otherFamily } from './vocabulary.ts';

const expanded = new Set<string>();

/** "When a link is clicked · only for leads": what goes over a kind of records names it already. */
function whenAndFor(rule: Rule): Html {
  const only = _engScopeHtml(rule.trigger?.type === 'schedule' ? { ...rule, entityTypes: [] } : rule);
  return html`<span class="cut">${startOfRule(rule)}${only && html` · ${only}`}</span>`;
}

function ruleRow(rule: Rule): Html {
  const { id, name, enabled, draft, trigger, runs, lastRunAt } = rule;
  const title = name || capital(_autoTrigLabel(trigger));
  const gone = goneFrom(rule);
  const tools = html`<div class="row">
    ${button({ label: 'Edit', icon: 'pencil', small: true, press: call('_autoEdit', id) })}
    ${button({ label: 'Test', icon: 'flask', small: true, press: call('_autoTest', id, element) })}
    ${trigger?.type === 'schedule' && button({ label: 'Run now', icon: 'play', small: true, press: call('_autoRunNow', id, element) })}
    <span class="grow"></span>
    ${iconButton({ label: `Delete ${title}`, icon: 'trash', small: true, press: call('_autoDelete', id) })}
  </div>`;
  const switched = html`<input type="checkbox" role="switch" class="switch" id="${`autoOn-${id}`}" aria-label="${title}" ${enabled && 'checked'} onchange="${call('_autoToggle', id, checked)}" />`;
  return html`${row({
    title,
    mark: icon(expanded.has(id) ? 'down' : 'right', 's'),
    detail: whenAndFor(rule),
    detailFigure: runs ? `${counted(runs, 'run')} · ${nearDay(lastRunAt)}` : '',
    press: call('_autoExpand', id),
    open: expanded.has(id),
    actions: html`${gone && pill(gone, 'red')}${draft && pill('Draft', 'muted')}${switched}`,
    more: { 'data-rule': id },
  })}${expanded.has(id) && html`<div class="rule-more">${_autoFlowHtml(rule)}${tools}</div>`}`;
}

function drawRules(): void {
  if (!_autoData) return fill('engRules', empty({ text: 'The rules could not be read.', action: tryAgain(call('_engLoad')), alert: true }));
  const byFamily = Map.groupBy(_autoData.rules, ({ trigger }) => familyOf(trigger?.type));
  const groups = [...families, otherFamily].flatMap((family) => {
    const own = byFamily.get(family);
    const title = html`${icon(family.icon, 's')}${family.label.toUpperCase()}`;
    return own ? html`${sectionHead({ title, count: own.length })}${own.map(ruleRow)}` : [];
  });
  const amongColleagues =
    _autoData.people.length > 0 &&
    html`<p class="hint">These rules act on what is yours. What a colleague looks after follows the rules in their own app.</p>`;
  fill('engRules', html`${groups.length ? groups : empty({ text: 'No rules yet.' })}${amongColleagues}`);
}

function behaviourRow({ icon: mark, name, when, then, cadence, status, where }: Behaviour): Html {
  const tone = /^(off|manual)/.test(status) ? 'muted' : status.startsWith('always') ? 'text' : 'green';
  return row({
    title: html`<span class="cut">${name}</span><span class="${status.startsWith('always') ? 'always' : ''}">${pill(status, tone)}</span>`,
    mark: icon(isIcon(mark) ? mark : 'zap'),
    detail: html`<span>When ${when} → ${then}</span>`,
    actions: html`<span class="behaviour-where"><span title="Where its controls live">${where}</span><span class="muted">${cadence}</span></span>`,
    more: { class: 'li whole' },
  });
}

function runRow({ ruleName, who, results, at, entityType, entityId }: Run): Html {
  // A long line is cut at its end, and what failed must not go with it.
  const words = resultWords(results.toSorted((a, b) => Number(a.ok) - Number(b.ok))) || 'matched';
  const failed = results.filter(({ ok }) => !ok).length;
  return row({
    title: html`<span class="cut">${ruleName}${phrase(' · ', who)}</span>${failed > 0 && pill(failed === results.length ? 'Failed' : 'Partly failed', 'red')}`,
    detail: html`<span class="cut" title="${words}">${words}</span>`,
    figure: nearDay(at),
    ...(entityType && entityId && entityType !== 'import_log' && { press: call('_openEntityPage', entityType, entityId) }),
  });
}

/** What one rule did stands together, or a busy one would hide what the others did. */
function runsHtml(runs: readonly Run[]): Html {
  const byRule = [...Map.groupBy(runs, ({ ruleId }) => ruleId).values()];
  return html`${byRule.map((own) => foldedRows(own[0]!.ruleName, own, runRow))}`;
}

export async function _engOpen(place: HTMLElement): Promise<void> {
  const list = (id: string): Html => html`<div id="${id}"></div>`;
  const add = html`${button({ label: 'Ready-made', icon: 'sparkle', small: true, press: call('_zvOpenAutoWizard', { path: 'setup' }) })}
    ${button({ label: 'New rule', icon: 'plus', small: true, kind: 'line', press: call('_autoEdit', '') })}`;
  const drafts = button({ label: 'AI drafts', icon: 'wand', small: true, press: call('goPanel', 'auto-drafts') });
  const accounts = button({ label: 'Account engagement', icon: 'gauge', small: true, press: call('goPanel', 'engagement') });
  place.classList.add('automations');
  place.innerHTML = html`<div>
      ${list('engRuleForm')}
      ${card({ title: 'Rules', actions: add, body: list('engRules') })}
      ${card({ title: 'Built in', body: list('autoBuiltIn') })}
    </div>
    <div>
      ${list('autoWaiting')}
      ${card({ title: 'Signals', actions: drafts, body: list('engSignals') })}
      ${card({ title: 'Hot list', actions: accounts, body: list('engHot') })}
      ${card({ title: 'Recent runs', body: list('autoRuns') })}
    </div>`.text;
  await _engLoad();
  resumeBuilder();
}

let loads = 0;
const mostApprovals = 100;

/** Reads and draws all but the builder, in which the user may be typing. */
export async function _engLoad(): Promise<void> {
  if (!document.querySelector('.panel.active #engRules')) return;
  const load = ++loads;
  const [answer, signals, hot] = await Promise.all([ask(automations, {}), ask(engagementSignals, {}), ask(hotList, {})]);
  // What was asked before the last press would show a rule as it was.
  if (load !== loads) return;
  if (answer.ok) keepData(answer);
  const { pending = [], builtIn = [], runs = [] } = _autoData ?? {};
  drawRules();
  const [waiting, rows] = [{ title: 'Waiting for your approval', count: pending.length }, _autoApprovalList(pending)];
  const isCut = rows.length > mostApprovals && empty({ text: `These are the first ${mostApprovals}. The others follow as you answer.` });
  const body = html`<div>${rows.slice(0, mostApprovals)}${isCut}</div>`;
  fill('autoWaiting', html`${pending.length > 0 && card({ ...waiting, more: { id: 'autoWaitBox' }, body })}`);
  const unread = ({ error }: Refused): Html => empty({ text: error, action: tryAgain(call('_engLoad')), alert: true });
  fill('autoBuiltIn', answer.ok || builtIn.length ? html`${builtIn.map(behaviourRow)}` : unread(answer));
  const none = answer.ok ? empty({ text: 'No rule has run yet.' }) : unread(answer);
  fill('autoRuns', runs.length ? runsHtml(runs) : none);
  if (signals.ok) _engRenderSignals(signals.signals);
  else fill('engSignals', unread(signals));
  if (hot.ok) _engRenderHot(hot.hot);
  else fill('engHot', unread(hot));
}

export async function _zvOpenAutomations(): Promise<boolean> {
  await on.goPanel('config');
  await on.switchConfigTab('automations');
  (document.getElementById('autoWaitBox') ?? document.getElementById('engRules'))?.scrollIntoView({ block: 'nearest' });
  return true;
}

export function _autoExpand(id: string): void {
  if (!expanded.delete(id)) expanded.add(id);
  drawRules();
}

async function reloadAfter(title: string, answer: { ok: true } | Refused): Promise<void> {
  if (!answer.ok) showToast({ kind: 'error', title, msg: answer.error });
  await _engLoad();
}

export async function _autoToggle(id: string, enabled: boolean): Promise<void> {
  await reloadAfter('Not switched', await ask(toggleRule, { op: 'toggle', id, enabled }));
}

const ruleOf = (id: string): Rule | undefined => _autoData?.rules.find((rule) => rule.id === id);
const nameOf = (id: string): string => ruleOf(id)?.name || 'this rule';

export async function _autoDelete(id: string): Promise<void> {
  const waiting = _autoData?.pending.filter(({ ruleId }) => ruleId === id).length ?? 0;
  const asked = waiting ? [`Its ${counted(waiting, 'open question')} ${waiting > 1 ? 'go' : 'goes'} with it.`] : [];
  if (await showConfirm(`Delete “${nameOf(id)}”?`, ['What it has done stays as it is.', ...asked], 'Delete'))
    await reloadAfter('Not deleted', await ask(deleteRule, { op: 'delete', id }));
}

export async function _autoRunNow(id: string, pressed?: HTMLButtonElement): Promise<void> {
  // A large book takes a while.
  const done = atWork(pressed, 'Running…');
  const ran = await ask(runRule, { op: 'run', id }).finally(done);
  if (ran.ok) showToast({ kind: 'success', title: 'Ran', msg: ranWords(ran) });
  await reloadAfter('Could not run', ran);
}

function triedHtml(
  { note, sweep, count = 0, askFirst, sample, wouldRun, gates = [], actions = [], sampleNote }: DryRun,
  rule?: Rule,
): Html {
  const makesChanges = rule && (_isFieldSweepRule(rule) || isDuplicateSweep(rule));
  const [does, what] = makesChanges ? ['make', 'change'] : ['act on', 'record'];
  const verdict = sweep
    ? `It would ${askFirst ? 'ask about' : does} ${counted(count, what)} now.`
    : `It would ${wouldRun ? '' : 'not '}fire for ${sample?.who}.`;
  const line = (mark: Html, words: string): Html => html`<div class="li">${mark}<span class="cut">${words}</span></div>`;
  return html`<p class="strong">${note ?? verdict}</p>
    ${gates.map(({ pass, label }) => line(pill(pass ? 'passes' : 'fails', pass ? 'green' : 'red'), label))}
    ${actions.map((words) => line(icon('next', 's'), words))}
    <p class="hint">${sampleNote ?? 'Nothing was changed.'}</p>`;
}

export async function _autoTest(id: string, pressed?: HTMLButtonElement): Promise<void> {
  const done = atWork(pressed, 'Testing…');
  const tried = await ask(testRule, { op: 'test', id }).finally(done);
  if (tried.ok) openDialog({ title: `Test of “${nameOf(id)}”`, body: triedHtml(tried, ruleOf(id)), width: 480 });
  else showToast({ kind: 'error', title: 'Could not test', msg: tried.error });
}
