import { ask } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, figure, row } from '#core/page/kit.ts';
import { dueLabel } from '#calendar/shared/due.ts';
import { type DueTask, tasksDue } from '#start/shared/tasks-due.ts';
import { bookState } from '../shared/book-state.ts';

const shown = 6;

/** What comes next, below the chat: the first steps into an empty book, else the tasks of today. */
export async function showNext(place: HTMLElement): Promise<void> {
  const [book, due] = await Promise.all([ask(bookState, {}), ask(tasksDue, {})]);
  const next = book.ok && book.empty ? firstSteps() : due.ok && due.rows.length > 0 && dueTasks(due.rows);
  place.innerHTML = next ? next.text : '';
}

function firstSteps(): Html {
  return card({
    title: 'Start with what you have',
    body: [
      step('The list you already keep', 'Companies and people, from a spreadsheet', button({ label: 'Import a spreadsheet', kind: 'primary', press: call('_etImportInto', 'company') })),
      step('Your mailbox', 'Its mail is filed under the companies it belongs to', button({ label: 'Connect', press: call('goPanel', 'mail-accounts') })),
      step('One company', 'Written down by hand', button({ label: 'New company', press: call('_etNewRecord', 'company') })),
    ],
  });
}

function step(title: string, detail: string, actions: Html): Html {
  return row({ title, detail, actions });
}

function dueTasks(tasks: readonly DueTask[]): Html {
  const rest = tasks.slice(shown);
  return card({
    title: 'Due',
    count: tasks.length,
    body: html`${tasks.slice(0, shown).map(dueTask)}${rest.length > 0 && html`<details class="older"><summary>${rest.length} more</summary>${rest.map(dueTask)}</details>`}`,
  });
}

function dueTask({ id, subject, who, due, overdue, ref }: DueTask): Html {
  return row({
    title: html`<span class="cut">${subject || 'Task'}</span>`,
    detail: html`<span class="cut">${who}</span>${figure(dueLabel(due), overdue ? 'late' : 'soon')}`,
    mark: html`<input type="checkbox" class="chk" aria-label="${`${subject || 'Task'}: done`}" onchange="${call('_activitySettle', id, 'complete', element)}" />`,
    ...(ref && { press: call('_openEntityPage', ref.type, ref.id) }),
  });
}
