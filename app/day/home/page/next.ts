import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, row, tryAgain } from '#core/page/kit.ts';
import { rewrite, wasTouched } from '#core/page/rewrite.ts';
import { tasksDue } from '#day/start/shared/tasks-due.ts';
import { unmatchedKey } from '#mail/mailbox/shared/inbox-lists.ts';
import { bookState, type BookState } from '../shared/book-state.ts';

/** What comes next, below the chat: the tasks of today, else the steps into a young book that are still to do. */
export async function showNext(place: HTMLElement): Promise<void> {
  const [book, due] = await Promise.all([ask(bookState, {}), ask(tasksDue, {})]);
  const tasks =
    due.ok &&
    due.rows.length > 0 &&
    on._briefTodayGrid(
      due.rows.map(({ who, due: dueDate, ...task }) => ({ ...task, dueDate, linkedName: who })),
      button({ label: 'Morning brief', small: true, press: call('goPanel', 'brief') }),
    );
  // What stands there stays while nothing newer can be read.
  if (!due.ok && place.childElementCount) return;
  const next = due.ok ? tasks || (book.ok && firstSteps(book)) : unreadTasks();
  // A box that was ticked stands ticked, whatever became of its task.
  place.onchange = () => wasTouched(place);
  rewrite(place, next || html``);
}

function unreadTasks(): Html {
  const again = tryAgain(call('goPanel', 'summary'));
  return card({ title: 'Due today', body: empty({ text: 'Your tasks could not be read.', action: again, alert: true }) });
}

function firstSteps({ empty, few, hasMail }: BookState): Html | false {
  const steps = [
    few &&
      hasMail &&
      step(
        'The companies that write to you',
        'Each becomes an account that holds their mail',
        button({ label: 'File their mail', kind: 'primary', press: call('_zvInbAAcct', unmatchedKey) }),
      ),
    few &&
      step(
        'The list you already keep',
        'Companies and people, from a spreadsheet',
        button({ label: 'Import a spreadsheet', ...(!hasMail && { kind: 'primary' }), press: call('_etImportInto', 'company') }),
      ),
    few &&
      step(
        'Your CRM until now',
        'HubSpot, Salesforce, Dynamics 365 or Pipeline CRM',
        button({ label: 'Bring it over', press: call('_handleCmdNavigation', { page: 'config', tab: 'integrations', sub: 'crm' }) }),
      ),
    !hasMail &&
      step(
        'Your mailbox',
        'Its mail is filed under the companies it belongs to',
        button({ label: 'Connect', press: call('_zvsWizOpen', 'connect_mail') }),
      ),
    empty && step('One company', 'Written down by hand', button({ label: 'New company', press: call('_etNewRecord', 'company') })),
  ].filter((one) => one !== false);
  return steps.length > 0 && card({ title: 'Start with what you have', body: steps });
}

function step(title: string, detail: string, actions: Html): Html {
  return row({ title, detail, actions });
}
