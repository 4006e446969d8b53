import { ask } from '#core/page/ask.ts';
import { show, typed } from '#core/page/form-lines.ts';
import { call, checked, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, chip, empty, field, openDialog, row, select } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { _formatBytes } from '#book/documents/shared/file-tree.ts';
import { listFolders, type Folder } from '#book/documents/shared/folder.ts';
import { applyMoves, scanFolder, tidyLog, type PlannedFile, type TidyPlan, type TidyRun } from '../shared/tidy.ts';
import { _zvTidyRulesLoad, rulesPaneHtml, shortDir } from './rules.ts';
import './tidy.css';

const idle = 'Choose a folder to scan.';
let _zvTidyPlan: TidyPlan | undefined;

function fillBody(content: Html): void {
  const body = document.getElementById('zvTidyBody');
  if (body) body.innerHTML = content.text;
}

export async function _zvTidyOpen(tab: 'scan' | 'rules' = 'scan'): Promise<void> {
  _zvTidyPlan = undefined;
  document.querySelector<HTMLDialogElement>('#zvShowModal')?.close();
  const scan = (label: string, dir?: string): Html => button({ label, small: true, kind: 'line', press: call('_zvTidyScan', dir) });
  const dialog = openDialog({
    id: 'zvShowModal',
    title: 'Tidy',
    width: 720,
    body: html`<div class="tidy-folders">
        ${chip({ label: 'Scan', press: call('_zvTidyTab', 'scan'), more: { id: 'zvTidyTabScan' } })}${chip({ label: 'Rules', press: call('_zvTidyTab', 'rules'), more: { id: 'zvTidyTabRules' } })}
      </div>
      <div id="zvTidyScanWrap">
        <div class="tidy-folders">
          ${scan('Desktop', '~/Desktop')}${scan('Downloads', '~/Downloads')}
          ${field({ label: 'Another folder', bare: true, end: scan('Scan'), more: { id: 'zvTidyDir', placeholder: 'Another folder, such as ~/Documents/Scans' } })}
        </div>
        <div id="zvTidyBody" aria-live="polite"><p class="muted">${idle}</p></div>
      </div>
      <div id="zvTidyRulesWrap">${rulesPaneHtml()}</div>`,
  });
  dialog.addEventListener('keydown', (press) => {
    if (press.key !== 'Enter' || (press.target as Element).id !== 'zvTidyDir') return;
    press.preventDefault();
    void _zvTidyScan();
  });
  await Promise.all([_zvTidyTab(tab), _zvTidyLogLoad()]);
}

export async function _zvTidyTab(which: string): Promise<void> {
  for (const name of ['Scan', 'Rules']) {
    const isOn = (name === 'Rules') === (which === 'rules');
    show(`zvTidy${name}Wrap`, isOn);
    Object.assign(document.getElementById(`zvTidyTab${name}`) ?? {}, { className: isOn ? 'chip on' : 'chip', ariaPressed: String(isOn) });
  }
  if (which === 'rules') await _zvTidyRulesLoad();
}

function runHtml({ id, auto, dir, moved, filed, at, what }: TidyRun): Html {
  const time = new Date(at).toLocaleString('sv').slice(0, 16);
  return html`<div class="tidy-run">
    <p class="row"><span class="grow">${auto && html`<b class="strong">auto</b> · `}${shortDir(dir)} — ${moved} moved${filed > 0 && ` (${filed} filed into zovira)`} <span class="num muted">${time}</span></span>
    ${button({ label: 'undo', small: true, press: call('_zvTidyUndo', id) })}</p>
    <p class="muted sm cut">${what.map(({ name, to }) => (to ? `${name} → ${to}` : name)).join(', ')}</p>
  </div>`;
}

/** The last runs stand under the prompt, until a folder is scanned. */
export async function _zvTidyLogLoad(): Promise<void> {
  const answer = await ask(tidyLog, {});
  if (!answer.ok || !document.getElementById('zvTidyBody')?.textContent.includes(idle)) return;
  const runs = answer.runs.filter(({ undone }) => !undone).slice(0, 3);
  fillBody(html`<p class="muted">${idle}</p>${runs.length > 0 && html`<p class="strong tidy-run">Recent: </p>${runs.map(runHtml)}`}`);
}

function planRow({ name, kind, size, dest, account }: PlannedFile, at: number, folders: readonly Folder[]): Html {
  const choices = [
    ...(account ? [{ value: `account:${account.id}`, label: `Account: ${account.name}` }] : []),
    { value: `keep:${kind}`, label: `On the Mac, in “${kind}”` },
    ...[...new Set([kind, ...folders.map((folder) => folder.name)])].map((folder) => ({
      value: `folder:${folder}`,
      label: `zovira folder: ${folder}`,
    })),
  ];
  return row({
    mark: html`<input${attributes({ type: 'checkbox', class: 'chk zvTidyRow', 'data-i': at, checked: true, 'aria-label': `Tidy ${name}` })} />`,
    title: name,
    detail: `${kind} · ${_formatBytes(size)}`,
    actions: select({ label: `Where ${name} goes`, bare: true, value: dest, choices, more: { class: 'zvTidyDest', 'data-i': at } }),
  });
}

let scans = 0;

export async function _zvTidyScan(path: string = typed('zvTidyDir')): Promise<void> {
  const own = ++scans;
  _zvTidyPlan = undefined;
  fillBody(html`<p class="muted">Scanning…</p>`);
  const [plan, known] = await Promise.all([ask(scanFolder, { path }), ask(listFolders, {})]);
  if (own !== scans) return;
  if (!plan.ok) return fillBody(html`<p class="late" role="alert">${plan.error}</p>`);
  if (!plan.files.length) return fillBody(empty({ text: `There are no loose files in ${shortDir(plan.dir)}.` }));
  _zvTidyPlan = plan;
  const label = `${counted(plan.files.length, 'file')} in ${shortDir(plan.dir)}${plan.more ? `; ${plan.more.toLocaleString()} more come with the next scan` : ''}`;
  fillBody(html`${checkbox({ label, checked: true, change: call('_zvTidyTickAll', checked) })}
    <div class="tidy-list">${plan.files.map((file, at) => planRow(file, at, known.ok ? known.folders : []))}</div>
    <footer>${button({ label: 'File the ticked ones', kind: 'primary', press: call('_zvTidyApply') })}</footer>`);
}

export function _zvTidyTickAll(isTicked: boolean): void {
  for (const box of document.querySelectorAll<HTMLInputElement>('.zvTidyRow')) box.checked = isTicked;
}

export async function _zvTidyApply(): Promise<void> {
  const plan = _zvTidyPlan;
  if (!plan) return;
  const moves = [...document.querySelectorAll<HTMLElement>('.zvTidyRow:checked')].map(({ dataset }) => {
    const { name, dest } = plan.files[Number(dataset['i'])]!;
    return { name, dest: document.querySelector<HTMLSelectElement>(`.zvTidyDest[data-i="${dataset['i']}"]`)?.value || dest };
  });
  if (!moves.length) return void on.showToast({ kind: 'info', title: 'Nothing ticked' });
  const dialog = document.querySelector<HTMLDialogElement>('#zvShowModal');
  fillBody(html`<p class="muted">Filing ${counted(moves.length, 'file')}…</p>`);
  const answer = await ask(applyMoves, { path: plan.dir, moves });
  if (!answer.ok) return fillBody(html`<p class="late" role="alert">${answer.error || 'Could not file the files.'}</p>`);
  dialog?.close();
  const { id, moved, filed, folders, failed } = answer;
  const title = filed
    ? `${counted(filed, 'file')} filed into zovira${moved > filed ? ` · ${moved - filed} tucked away on the Mac` : ''}`
    : `Organized ${counted(moved, 'file')}`;
  const msg = `${folders.join(', ')}${failed.length ? ` · ${failed.length} could not be moved` : ''}`;
  on.showToast({ id: 'zvTidy', kind: 'success', title, msg, persistent: true, actionLabel: 'Undo', onclickJs: call('_zvTidyUndo', id) });
  await on._zvFilesReload();
}
