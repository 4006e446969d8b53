import { ask } from '#core/page/ask.ts';
import { call, expose, wrap } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, checkbox } from '#core/page/kit.ts';
import { backupSettings, filesLeftOut } from '../../shared/routes.ts';
import * as schedule from './schedule.ts';
import * as snapshots from './snapshots.ts';

type Own = typeof schedule & typeof snapshots;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
for (const handlers of [schedule, snapshots]) expose(handlers);

const showAll = (): Promise<unknown> => Promise.all([schedule._bkLoadSchedule(), snapshots._bkListSnapshots()]);

wrap('onEvent', 'backups on screen', (before) => (event) => {
  before(event);
  // Restored settings hold at once, the schedule of the backups too.
  const isNews = event.type === 'backup_tried' || event.type === 'restore_staged';
  if (isNews && document.getElementById('bkSnapshots')) void showAll();
});

export async function openBackups(place: HTMLElement): Promise<void> {
  const answer = await ask(backupSettings, {});
  place.innerHTML = card({
    title: 'Backups',
    actions: button({ label: 'Back up now', icon: 'save', small: true, press: call('_bkToFolder') }),
    body: html`<p>A snapshot holds your records, your email templates and your settings in one file. Keep a copy of it on another disk. ${answer.ok && filesLeftOut(answer.besides)}</p>
      ${schedule._bkScheduleHtml()}
      <div id="bkSnapshots"></div>
      <div class="acts">
        <input type="file" id="bkRestoreFile" accept=".zip,.pre-restore" onchange="${call('_bkRestore')}" hidden />
        ${button({ label: 'Restore from a file…', kind: 'line', press: call('_bkPickFile') })}
        ${checkbox({ label: 'Restore the settings too', checked: true, more: { id: 'bkRestoreCfg' } })}
      </div>
      <p id="bkStatus" class="says" role="status"></p>
      <p id="bkRestoreStatus" class="says" role="status"></p>`,
  }).text;
  await showAll();
}
