import { holds } from '#core/shared/searched.ts';
import { ask } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { empty, field, openDialog, row } from '#core/page/kit.ts';
import { gridRows, recordsOf } from '#book/records/shared/grid-rows.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';

const id = 'projectPick';
const mostShown = 30;
let projects: AnyRecord[] = [];

/** Asks which project the page is for, and opens the builder on it. */
export async function _zvProjectZonePick(): Promise<void> {
  const answer = await ask(gridRows, { type: tableName('project'), fields: JSON.stringify(['name', 'client']) });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'The projects could not be read', msg: answer.error });
  projects = recordsOf(answer);
  const search = field({
    label: 'Find a project',
    bare: true,
    input: call('_pzFind', value),
    more: { placeholder: 'Find a project', autofocus: true },
  });
  openDialog({ id, title: 'Which job is the page for?', width: 440, body: html`${search}<div id="projectPickList"></div>` });
  _pzFind('');
}

export function _pzFind(typed: string): void {
  const found = projects.filter((one) => holds(`${firstText(one, 'name')} ${firstText(one, 'client')}`, typed.trim()));
  const rows = found
    .slice(0, mostShown)
    .map((one) => row({ title: firstText(one, 'name') || 'Project', detail: firstText(one, 'client'), press: call('_pzTake', one.id) }));
  const list = document.querySelector('#projectPickList');
  if (list)
    list.innerHTML = (
      rows.length ? html`${rows}` : empty({ text: projects.length ? 'No project matches.' : 'There is no project yet.' })
    ).text;
}

export function _pzTake(projectId: string): void {
  document.querySelector<HTMLDialogElement>(`#${id}`)?.close();
  void on._zvProjectZoneOpen(projectId);
}
