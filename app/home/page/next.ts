import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { button, card, row } from '#core/page/kit.ts';
import { tasksDue } from '#start/shared/tasks-due.ts';
import { bookState } from '../shared/book-state.ts';

/** What comes next, below the chat: the first steps into an empty book, else the tasks of today. */
export async function showNext(place: HTMLElement): Promise<void> {
  const [book, due] = await Promise.all([ask(bookState, {}), ask(tasksDue, {})]);
  const next = book.ok && book.empty ? firstSteps() : due.ok && due.rows.length > 0 && on._briefTodayGrid(due.rows, button({ label: 'Morning brief', small: true, press: call('goPanel', 'brief') }));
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
