import { ask } from '#core/page/ask.ts';
import { show, typed } from '#core/page/form-lines.ts';
import { call, checked, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, field, iconButton, row, sectionHead, select, toggle, tryAgain } from '#core/page/kit.ts';
import { takeOff } from '#core/page/take-off.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { accountTypes, recordSearch } from '#book/search/shared/record-search.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { deleteRule, saveRule, tidyRules, type ArmReport, type NewRule, type TidyRule } from '../shared/tidy.ts';

export const shortDir = (dir: string): string => dir.replace(/^\/(Users|home)\/[^/]+/, '~');
const failed = (title: string, msg: string): void => void on.showToast({ kind: 'error', title, msg });

const actions = [
  { value: 'auto', label: 'The account that the file’s name holds' },
  { value: 'account', label: 'One account' },
  { value: 'folder', label: 'A zovira folder' },
];
let rules: TidyRule[] = [];
let _zvTidyRuleAcctId = '';

export function rulesPaneHtml(): Html {
  return html`<div id="zvTidyRules"></div>
    <div class="tidy-list">${sectionHead({ title: 'A new rule' })}</div>
    ${field({ label: 'In the folder', more: { id: 'zvTidyRuleDir', placeholder: '~/Desktop' } })}
    ${field({ label: 'Name holds', more: { id: 'zvTidyRuleMatch', placeholder: 'invoice|receipt; empty for any name' } })}
    ${field({ label: 'Extensions', more: { id: 'zvTidyRuleExts', placeholder: 'pdf, png; empty for any' } })}
    ${select({ label: 'File it to', value: 'auto', choices: actions, change: call('_zvTidyRuleActionChange'), more: { id: 'zvTidyRuleAction' } })}
    <div id="zvTidyRuleAcctWrap" hidden>
      ${field({ label: 'Account', input: call('_zvTidyRuleAcctSearch'), more: { id: 'zvTidyRuleAcct', placeholder: 'Type its name' } })}
      <div id="zvTidyRuleAcctHits" class="tidy-list"></div>
    </div>
    <div id="zvTidyRuleFldWrap" hidden>${field({ label: 'Folder', more: { id: 'zvTidyRuleFld', placeholder: 'Receipts' } })}</div>
    <footer>${button({ label: 'Add the rule', kind: 'primary', press: call('_zvTidyRuleSave') })}</footer>`;
}

function ruleRow({ id, dir, match, exts, action, targetName, enabled }: TidyRule): Html {
  const which = [match ? `Names with “${match}”` : 'Any name', exts && `(${exts})`].filter(Boolean).join(' ');
  const own = {
    type: 'checkbox',
    role: 'switch',
    class: 'switch',
    checked: enabled !== false,
    'aria-label': `Use the rule: ${which}`,
    onchange: call('_zvTidyRuleSwitch', id, checked),
  };
  return row({
    title: `${which} → ${action === 'auto' ? 'the account named' : targetName}`,
    detail: shortDir(dir),
    actions: html`<input${attributes(own)} />${iconButton({ label: 'Delete this rule', icon: 'trash', small: true, press: call('_zvTidyRuleDelete', id) })}`,
  });
}

function watchesHtml(report: ArmReport): Html {
  const one = (key: 'fileRules' | 'sheetWatch', kind: 'files' | 'sheets', label: string): Html => {
    const troubles = report.failed.filter((trouble) => trouble.kind === kind);
    return html`${toggle({ label, checked: report[kind].length + troubles.length > 0, change: call('_zvTidyWatchSet', key, checked) })}
      <p class="muted sm">${report[kind].length > 0 && `Watching ${report[kind].map(shortDir).join(', ')}. `}<span class="soon">${troubles.map(({ error }) => error).join(' ')}</span></p>`;
  };
  return html`${one('fileRules', 'files', 'File new files by these rules')}${one('sheetWatch', 'sheets', 'Offer to import a spreadsheet that lands')}`;
}

export async function _zvTidyRulesLoad(): Promise<void> {
  const answer = await ask(tidyRules, {});
  const place = document.getElementById('zvTidyRules');
  if (!place) return;
  if (!answer.ok)
    return void (place.innerHTML = empty({ text: answer.error, action: tryAgain(call('_zvTidyRulesLoad')), alert: true }).text);
  rules = answer.rules;
  place.innerHTML =
    html`<div class="tidy-list">${rules.length ? rules.map(ruleRow) : empty({ text: 'No rule yet. A rule files a new file without asking.' })}</div>${watchesHtml(answer.watches)}`.text;
}

async function changed(saving: Promise<{ ok: true } | { ok: false; error: string }>, done?: () => void): Promise<void> {
  const answer = await saving;
  if (answer.ok) done?.();
  else failed('That was not saved', answer.error);
  await _zvTidyRulesLoad();
}
export const _zvTidyRuleSwitch = (id: string, enabled: boolean): Promise<void> =>
  changed(ask(saveRule, { ...rules.find((rule) => rule.id === id)!, enabled }));
export function _zvTidyRuleDelete(id: string): Promise<void> {
  const rule = rules.find((one) => one.id === id)!;
  const offerBack = (): void => offerUndo({ kind: 'info', title: 'Rule deleted' }, () => changed(ask(saveRule, rule)));
  return takeOff(id, () => changed(ask(deleteRule, { id }), offerBack));
}
export const _zvTidyWatchSet = (key: 'fileRules' | 'sheetWatch', isOn: boolean): Promise<void> =>
  changed(ask(writeConfig, { [key]: isOn }));

export function _zvTidyRuleActionChange(): void {
  show('zvTidyRuleAcctWrap', typed('zvTidyRuleAction') === 'account');
  show('zvTidyRuleFldWrap', typed('zvTidyRuleAction') === 'folder');
}

function showHits(rows: Html[]): void {
  const place = document.getElementById('zvTidyRuleAcctHits');
  if (place) place.innerHTML = html`${rows}`.text;
}
const finding = typedSearch(
  120,
  (q) => ask(recordSearch, { q, type: accountTypes }),
  (answer) =>
    showHits(
      (answer.ok ? answer.results : [])
        .slice(0, 8)
        .map(({ id, name, sub }) => row({ title: name, detail: sub, press: call('_zvTidyRuleAcctPick', id, name) })),
    ),
);

export function _zvTidyRuleAcctSearch(): void {
  _zvTidyRuleAcctId = '';
  if (typed('zvTidyRuleAcct').length >= 2) return finding.search(typed('zvTidyRuleAcct'));
  finding.cancel();
  showHits([]);
}

export function _zvTidyRuleAcctPick(id: string, name: string): void {
  _zvTidyRuleAcctId = id;
  finding.cancel();
  showHits([]);
  Object.assign(document.getElementById('zvTidyRuleAcct') ?? {}, { value: name });
}

export async function _zvTidyRuleSave(): Promise<void> {
  const action = (typed('zvTidyRuleAction') || 'auto') as NewRule['action'];
  if (action === 'account' && !_zvTidyRuleAcctId) return failed('Pick the account', 'Type a name and choose it from the list.');
  if (action === 'folder' && !typed('zvTidyRuleFld'))
    return failed('Name the folder', 'A new name is fine — zovira creates it on the first file.');
  const target = {
    auto: {},
    account: { targetId: _zvTidyRuleAcctId, targetName: typed('zvTidyRuleAcct') },
    folder: { targetName: typed('zvTidyRuleFld') },
  }[action];
  const answer = await ask(saveRule, {
    dir: typed('zvTidyRuleDir') || '~/Desktop',
    match: typed('zvTidyRuleMatch'),
    exts: typed('zvTidyRuleExts'),
    action,
    enabled: true,
    ...target,
  });
  if (!answer.ok) return failed('Could not save the rule', answer.error);
  _zvTidyRuleAcctId = '';
  for (const input of document.querySelectorAll<HTMLInputElement>('#zvTidyRulesWrap input[type=text]')) input.value = '';
  on.showToast({ kind: 'success', title: 'Rule added', msg: 'New files matching it are filed on their own.' });
  await _zvTidyRulesLoad();
}
