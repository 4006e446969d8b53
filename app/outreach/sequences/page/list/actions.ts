/** Archiving, sharing and deleting, for the page of sequences and the library of templates alike. */
import { ask } from '#core/page/ask.ts';
import { call, checked, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, pill } from '#core/page/kit.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { Route } from '#core/shared/route.ts';
import { deleteFollowup, followupTemplates } from '#mail/templates/shared/template.ts';
import { scheduledEmails } from '../../shared/queue-routes.ts';
import { archiveRecord, removeSequence, type Archivable, type Sequence } from '../../shared/sequence.ts';
import { failed } from '../parts.ts';
import { shelf } from '../state.ts';

export const _zvArchQS = (): string => (shelf.showsArchived ? '?includeArchived=1' : '');

export function _zvArchSwitch(): Html {
  return checkbox({ label: 'Show archived', checked: shelf.showsArchived, change: call('_zvArchShow', checked) });
}

async function reloadShown(): Promise<void> {
  if (shownPanel() === 'sequences') await on.loadSequencesPanel();
  if (shownPanel() === 'followup-library') await on.loadFollowupLibrary();
}

export function _zvArchShow(shows: boolean): Promise<void> {
  shelf.showsArchived = shows;
  return reloadShown();
}

export function _zvArchBadge({ archived, archivedReason }: Pick<Sequence, 'archived' | 'archivedReason'>): Html | '' {
  if (!archived) return '';
  return html`<span title="${archivedReason || 'archived'}">${pill(archivedReason?.startsWith('event over') ? 'Archived · event over' : 'Archived', 'muted')}</span>`;
}

export async function _zvArchive(type: Archivable, id: string, archived: boolean): Promise<void> {
  const answer = await ask(archiveRecord, { type, id, archived });
  if (!answer.ok) return failed('Could not archive', answer.error || 'failed');
  const name = answer.name || 'It';
  const hidden = `${name} is hidden from the lists. It keeps running — anyone already enrolled finishes their steps.`;
  showToast({
    kind: 'success',
    ...(archived ? { title: 'Archived', msg: hidden } : { title: 'Back in the list', msg: `${name} is no longer archived.` }),
  });
  await reloadShown();
}

/** A sequence travels with its templates. */
export async function _shareSequence(id: string): Promise<void> {
  const sequence = shelf.sequences.find((one) => one.id === id);
  if (!sequence) return failed('Sequence not found', '');
  const library = await ask(followupTemplates, { includeArchived: '1' });
  if (!library.ok) return failed('Not shared', library.error);
  const ids = new Set(sequence.steps?.map(({ followupId }) => followupId));
  const templates = [...ids].flatMap((used) => library.followups.find((template) => template.id === used) ?? []);
  on.openShareModal('sequence', id, `${sequence.name || 'Sequence'} (${counted(templates.length, 'template')})`, {
    sequence,
    templates,
  });
}

export function tickedIds(boxes: string): string[] {
  return [...document.querySelectorAll<HTMLInputElement>(`.${boxes}:checked`)].map(({ value }) => value);
}

/** One after another; one that fails stops none of the others. */
async function deleteTicked(
  boxes: string,
  noun: string,
  warnings: (ids: readonly string[]) => string[] | Promise<string[]>,
  remove: Route<{ id: string }, { ok: true }>,
): Promise<void> {
  const ids = tickedIds(boxes);
  if (!ids.length || !(await showConfirm(`Delete ${counted(ids.length, noun)}?`, await warnings(ids), 'Delete'))) return;
  const errors: string[] = [];
  for (const id of ids) {
    const answer = await ask(remove, { id });
    if (!answer.ok) errors.push(answer.error);
  }
  const deleted = ids.length - errors.length;
  if (errors.length) showToast({ kind: 'warning', title: `${deleted} deleted, ${errors.length} failed`, msg: errors[0] });
  else showToast({ kind: 'success', title: `${counted(deleted, noun)} deleted` });
  await reloadShown();
}

export function _seqBulkDelete(): Promise<void> {
  return deleteTicked('seq-bulk-cb', 'sequence', () => ['All pending scheduled steps in them will be cancelled.'], removeSequence);
}

/** What goes with these templates: the steps that use them, and the emails that are planned already. */
export async function _fuDeleteWarnings(ids: readonly string[]): Promise<string[]> {
  const them = ids.length > 1 ? 'them' : 'it';
  const planned = await ask(scheduledEmails, { status: 'pending' });
  const waiting = planned.ok ? planned.scheduled.filter(({ followupId = '' }) => ids.includes(followupId)).length : 0;
  return [
    `Sequence steps using ${them} will lose their template.`,
    ...(waiting ? [`${counted(waiting, 'email')} waiting to go out with ${them} will not be sent.`] : []),
  ];
}

export function _fuBulkDelete(): Promise<void> {
  return deleteTicked('fu-bulk-cb', 'template', _fuDeleteWarnings, deleteFollowup);
}
