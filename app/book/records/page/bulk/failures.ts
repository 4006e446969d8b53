import { call, element } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, openDialog, row } from '#core/page/kit.ts';
import type { ToastOptions } from '#core/page/toast.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { rowName } from '../cells/name-cell.ts';

/** A record that was left out of a change of many, and why. */
export interface Failure {
  name: string;
  error: string;
}
/** One list for each run that left records out: its notice may stand while the next one ends. */
const runs: (readonly Failure[])[] = [];
const longEnoughToRead = 12_000;

/** Names a record that failed; one that the list doesn't hold is known by its id. */
export function failureOf(type: string, row: AnyRecord | undefined, id = '', error = ''): Failure {
  return { name: (row && rowName(type, row)) || id, error };
}

/** What the notice at the end of a run adds: the way to the records that failed, if there are any. */
export function _etWhichFailed(failures: readonly Failure[]): Partial<ToastOptions> {
  if (!failures.length) return {};
  return { actionLabel: 'Which ones?', onclickJs: call('_etShowFailed', runs.push(failures) - 1), duration: longEnoughToRead };
}

/** Shows which records a run left out. */
export function _etShowFailed(run: number): void {
  const failures = runs[run] ?? [];
  openDialog({
    id: 'failedRecords',
    title: `${failures.length.toLocaleString('en-US')} failed`,
    width: 460,
    body: html`<div class="wide failed-rows" tabindex="0">${failures.map(({ name, error }) => row({ title: html`<span class="cut">${name}</span>`, detail: error }))}</div>`,
    actions: button({ label: 'Close', kind: 'primary', press: call('_dialogClose', element) }),
  });
}
