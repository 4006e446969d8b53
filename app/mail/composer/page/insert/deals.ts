/** The table of open deals, with what is known about each account. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button, checkbox, type MenuEntry, openDialog, radio } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import type { FiscalStart } from '#book/deals/shared/fiscal-quarters.ts';
import { refreshBrief } from '#day/briefs/shared/account-brief.ts';
import { _zvFooterDone, _zvFooterPin } from '#core/page/status-line.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import {
  _oppFieldLabel,
  _oppInsStale,
  blockLabels,
  cellOf,
  dayText,
  type DealInsert,
  dealInsertOf,
  dealsIn,
  defaultFields,
  scopes,
} from '../../shared/deal-table.ts';
import { fiscalYearStart } from '#team/dashboard/shared/config.ts';
import { type OpenDeal, openDeals } from '../../shared/inserts.ts';
import { announceInput, byId, closePopover } from '../editor/dom.ts';
import { insertAtCaret, insertMenu, targetEditor } from './caret.ts';

const settingsKey = 'zovira_oppins_cfg';

export function _oppInsCfg(): DealInsert {
  return dealInsertOf(kept(settingsKey));
}

let yearStart: FiscalStart | undefined;

async function readDeals(): Promise<boolean> {
  const [answer, year] = await Promise.all([ask(openDeals, {}), ask(fiscalYearStart, {})]);
  if (answer.ok) on._zvOppTbl = answer;
  if (year.ok) yearStart = year;
  return answer.ok;
}

const dealsOf = (scope: string): OpenDeal[] => dealsIn(on._zvOppTbl?.rows ?? [], scope, yearStart);

/** The menu's entries; none while the deals can't be read. */
export async function dealEntries(): Promise<MenuEntry[]> {
  if (!(await readDeals()) || !on._zvOppTbl?.rows.length) return [];
  const settings = _oppInsCfg();
  const shown = dealsOf(settings.scope);
  const { brief, evalb, summary, worst } = _oppInsStale(shown, settings);
  const stale = new Set([...brief, ...evalb, ...summary].map(({ companyId }) => companyId)).size;
  const lag = stale ? `${counted(stale, 'account')} behind what is on file${worst ? `, by up to ${counted(worst, 'day')}` : ''}` : '';
  const accounts = [...new Set((brief.length ? brief : shown).flatMap(({ companyId }) => companyId || []))];
  const refresh: MenuEntry = {
    label: brief.length ? `Update ${counted(accounts.length, 'account brief')}` : 'Re-read the account briefs',
    detail: lag,
    icon: 'refresh',
    run: () => _oppInsRefreshBriefs(accounts.join(), !brief.length),
  };
  const ofScope = ([scope, label]: [string, string]): MenuEntry => ({
    label,
    detail: counted(dealsOf(scope).length, 'deal'),
    icon: 'handshake',
    run: () => _oppTableInsert(scope),
  });
  return [
    { heading: 'Open opps' },
    ...Object.entries(scopes).map(ofScope),
    ...(accounts.length && (settings.blocks.brief || stale) ? [refresh] : []),
    { label: 'Customise…', icon: 'sliders', run: _oppInsCustomize },
  ];
}

function blocksOf({ brief, meetingEval, summary, summaryAt }: OpenDeal, wanted: DealInsert['blocks']): Html[] {
  const part = (title: string, lines: readonly (string | undefined)[] = []): Html | false => {
    const said = lines.filter(Boolean);
    return said.length > 0 && html`<div style="margin-top:4px"><b>${title}</b>${said.map((line) => html`<div>${line}</div>`)}</div>`;
  };
  const lines = (summary ?? '').split('\n').flatMap((line) => line.trim() || []);
  const summaryLine = (line: string): Html => html`<div>${/^(→|->)/.test(line) ? html`<b>${line}</b>` : line}</div>`;
  const asOf = summaryAt && html`<div style="font-size:11px;color:#888">summary as of ${dayText(summaryAt)}</div>`;
  return [
    wanted.brief && part('Account brief', [brief?.summary]),
    wanted.brief && part('Priorities', brief?.priorities),
    wanted.brief && part('Signals', brief?.signals),
    wanted.brief && part('Risks', brief?.risks),
    wanted.highlights && part('Highlights', meetingEval?.highlights),
    wanted.nextSteps && part('Next steps', meetingEval?.nextSteps),
    wanted.evalText && part('Meeting evaluation', [meetingEval?.text]),
    wanted.summary && lines.length > 0 && html`<div style="margin-top:4px">${lines.map(summaryLine)}${asOf}</div>`,
  ].filter((block) => typeof block === 'object');
}

export function _oppTableInsert(scope?: string): void {
  closePopover(insertMenu);
  const settings = _oppInsCfg();
  const rows = dealsOf(scope || settings.scope);
  if (!rows.length) return void showToast({ kind: 'warning', title: 'Nothing to insert', msg: 'No open deal closes in that time.' });
  const { fields } = settings;
  const cell = 'padding:6px 10px;border-top:1px solid #ddd;text-align:left;vertical-align:top';
  // What is known of an account stands under the first of its deals.
  const told = new Set<string>();
  const rowHtml = (deal: OpenDeal): Html => {
    const blocks = told.has(deal.companyId) ? [] : blocksOf(deal, settings.blocks);
    told.add(deal.companyId);
    const known =
      blocks.length > 0 && html`<tr><td colspan="${fields.length}" style="padding:0 10px 8px;font-size:12px">${blocks}</td></tr>`;
    return html`<tr>${fields.map((key) => html`<td style="${cell}">${cellOf(deal, key)}</td>`)}</tr>${known}`;
  };
  const head = html`<tr>${fields.map((key) => html`<th style="${cell};border-top:0">${_oppFieldLabel(key)}</th>`)}</tr>`;
  const look = 'border-collapse:collapse;margin:8px 0;font-size:13px';
  insertAtCaret('insertHTML', html`<table data-new="1" cellspacing="0" cellpadding="0" style="${look}">${head}</table><br>`.text);
  // The browser takes seconds to insert a long table, and no time to lengthen one. Its undo takes the rows along.
  const table = targetEditor()?.querySelector<HTMLTableElement>('table[data-new]');
  table?.removeAttribute('data-new');
  table?.tBodies[0]?.insertAdjacentHTML('beforeend', html`${rows.map(rowHtml)}`.text);
  announceInput(targetEditor());
}

export function _oppInsCustomize(): void {
  const { scope, fields, blocks } = _oppInsCfg();
  const known = (on._zvOppTbl?.fields ?? []).map(({ key }) => key);
  // What links a deal to other records says nothing to a reader.
  const offered = new Set([...fields, ...defaultFields, ...known.filter((key) => !/[a-z]Ids?$/.test(key))]);
  const group = (title: string, ticks: Html[]): Html => html`<fieldset class="deal-choices"><legend>${title}</legend>${ticks}</fieldset>`;
  openDialog({
    id: 'zvOppInsPop',
    title: 'Open opps',
    width: 560,
    body: [
      group(
        'Deals',
        Object.entries(scopes).map(([value, label]) => radio({ name: 'oppInsScope', value, label, checked: value === scope })),
      ),
      group(
        'Columns',
        [...offered].map((key) => checkbox({ label: _oppFieldLabel(key), checked: fields.includes(key), more: { 'data-oppf': key } })),
      ),
      group(
        'Under each deal',
        Object.entries(blockLabels).map(([key, label]) =>
          checkbox({ label, checked: Reflect.get(blocks, key), more: { 'data-oppb': key } }),
        ),
      ),
    ],
    actions: [
      button({ label: 'Save', press: call('_oppInsApply', false) }),
      button({ label: 'Save and insert', kind: 'primary', press: call('_oppInsApply', true) }),
    ],
  });
}

export function _oppInsApply(insert: boolean): void {
  const form = byId<HTMLDialogElement>('zvOppInsPop');
  if (!form) return;
  const boxes = (selector: string): HTMLInputElement[] => [...form.querySelectorAll<HTMLInputElement>(selector)];
  const scope = boxes('[name=oppInsScope]:checked')[0]?.value ?? 'qtr';
  const ticked = boxes('[data-oppf]:checked').map(({ dataset }) => dataset['oppf']);
  const blocks = Object.fromEntries(boxes('[data-oppb]').map(({ dataset, checked }) => [dataset['oppb'], checked]));
  keep(settingsKey, JSON.stringify({ scope, fields: ticked.length ? ticked : defaultFields, blocks }));
  form.close();
  if (insert) _oppTableInsert(scope);
  else showToast({ kind: 'success', title: 'Deal insert saved', msg: 'Every “Open opps” insert now uses these fields and blocks.' });
}

/** Brings the briefs of some accounts up to date, one after another: each costs a call of the AI. */
export async function _oppInsRefreshBriefs(companyIds: string, askFirst = false): Promise<void> {
  const ids = companyIds.split(',').flatMap((id) => id.trim() || []);
  closePopover(insertMenu);
  if (!ids.length) return;
  const why = 'They are already current, so this will not usually change anything — and each account costs a model call.';
  if (askFirst && !(await showConfirm(`Re-read ${counted(ids.length, 'account brief')}?`, [why], 'Re-read'))) return;
  _zvFooterPin(`Account briefs: updating ${counted(ids.length, 'account')}…`);
  const count = { done: 0, started: 0, failed: 0 };
  for (const [at, companyId] of ids.entries()) {
    const answer = await ask(refreshBrief, { companyId, full: false });
    count[answer.ok ? ('started' in answer ? 'started' : 'done') : 'failed']++;
    _zvFooterPin(`Account briefs: ${at + 1} / ${ids.length}…`);
  }
  await readDeals();
  const { done, started, failed } = count;
  const parts = [`${done} updated`, started && `${started} still reading in the background`, failed && `${failed} failed`];
  const summary = parts.filter(Boolean).join(', ');
  const kind = failed ? 'error' : 'success';
  _zvFooterDone(`✓ Account briefs: ${summary}`, kind);
  showToast({ kind, title: 'Briefs refreshed', msg: `${summary}. Open Insert again to drop the current version in.` });
}
