import { ask } from '#core/page/ask.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { checkbox, facts, field } from '#core/page/kit.ts';
import { type BackupSchedule, backupSettings, filesLeftOut, saveBackupSettings } from '#book/backup/shared/routes.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import { backupNow } from '../../shared/backup-now.ts';
import { _zvsWizFlow, type FlowState, whatHappens, type Walkthrough } from '../flow.ts';
import { setupChanged } from '../guide.ts';
import { _zvsWizKit as kit } from '../kit.ts';

type Schedule = Exclude<BackupSchedule, 'off'>;
interface State extends FlowState {
  o: {
    schedule: Schedule;
    wasOn: boolean;
    /** As typed. */
    everyDays: string;
    keep: string;
    dir: string;
    /** Folders with files that no snapshot holds. */
    besides: string[];
    lastAt: string;
    lastPath: string;
    /** Snapshots leave out what the organization shares. */
    leavesOut: boolean;
    runNow: boolean;
  };
}

const tiles = [
  { k: 'daily', t: 'Every day', sub: 'Best if you work in zovira daily' },
  { k: 'weekly', t: 'Every week', sub: 'Light use' },
  { k: 'everyN', t: 'Every few days', sub: 'You pick how many' },
];
const daysOf = ({ everyDays }: State['o']): number => Number.parseInt(everyDays, 10) || 3;
const keepOf = ({ keep }: State['o']): number => Number.parseInt(keep, 10) || 10;
const inWords = (o: State['o']): string => ({ daily: 'every day', weekly: 'every week', everyN: `every ${daysOf(o)} days` })[o.schedule];

/** How long ago, in whole days. */
function ageOf(at: string): string {
  const days = Math.floor((Date.now() - Date.parse(at)) / 86_400_000);
  if (Number.isNaN(days)) return '';
  return ['today', 'yesterday'][Math.max(0, days)] ?? `${days} days ago`;
}

function scheduleTrouble({ o }: State): string | undefined {
  const keep = Number.parseInt(o.keep, 10);
  if (!(keep >= 1 && keep <= 100)) return 'Keep between 1 and 100 snapshots.';
  const days = Number.parseInt(o.everyDays, 10);
  return o.schedule === 'everyN' && !(days >= 1) ? 'How many days between backups?' : undefined;
}

const flow = _zvsWizFlow<State>({
  key: 'backup',
  said: 'backing up',
  title: 'Back up your data',
  onStep: '_zvsBkStep',
  async open() {
    const answer = await ask(backupSettings, {});
    if (!answer.ok) return answer;
    if (answer.blocked) return { ok: false, error: answer.blocked };
    const { backupSchedule, backupEveryDays, backupKeep, backupDir, backupLastAt, backupLastPath, besides, synced } = answer;
    return {
      o: {
        schedule: backupSchedule === 'off' ? 'daily' : backupSchedule,
        wasOn: backupSchedule !== 'off',
        everyDays: String(backupEveryDays),
        keep: String(backupKeep),
        dir: backupDir,
        besides,
        lastAt: backupLastAt,
        lastPath: backupLastPath,
        leavesOut: !synced.effective,
        runNow: true,
      },
    };
  },
  steps: [
    {
      label: 'How often',
      title: 'How often should your data be saved?',
      needs: scheduleTrouble,
      draw: ({ o }) =>
        html`${kit.tiles(on._zvsWizCtx(), tiles, o.schedule, '_zvsBkSched')}
          ${o.schedule === 'everyN' && field({ label: 'Days between two', value: o.everyDays, input: call('_zvsBk', 'everyDays', value, false), more: { inputmode: 'numeric' } })}
          ${field({ label: 'Snapshots to keep', value: o.keep, hint: 'The oldest makes room for the newest.', input: call('_zvsBk', 'keep', value, false), more: { inputmode: 'numeric' } })}`,
    },
    {
      label: 'Where it goes',
      title: 'They land in this folder',
      draw: ({ o }) =>
        html`${facts([
          ['Folder', html`<span class="num">${o.dir}</span>`],
          ['Last snapshot', ageOf(o.lastAt) || 'none yet'],
        ])}
        ${kit.help('Each is one file with your whole database and your settings. Copy it to another disk now and then. Settings → Export & backup restores one.')}
        ${kit.help(filesLeftOut(o.besides))}
        ${o.leavesOut && kit.help('What your organization shares with you is left out: it comes back by itself.')}`,
    },
    {
      label: 'Here’s what happens',
      draw: ({ o }) =>
        html`${whatHappens([
          `A snapshot is written ${inWords(o)}, while zovira runs.`,
          `The last ${keepOf(o)} stay in the folder.`,
          o.wasOn && 'This takes the place of the schedule that is on now.',
        ])}
        ${checkbox({ label: 'Write the first one right now', checked: o.runNow, change: call('_zvsBkRun', checked) })}`,
      forward: ({ o }) => ({ label: o.wasOn ? 'Save the schedule' : 'Turn backups on', press: call('_zvsBkGo') }),
    },
  ],
  done: { title: ({ parts = [] }) => (parts.every(({ ok }) => ok !== false) ? 'Your data is backed up' : 'Backups are on') },
});
export const backup: Walkthrough = flow.walkthrough;

export function _zvsBkStep(to: number): void {
  flow.step(to);
}
export function _zvsBk(key: 'everyDays' | 'keep', typed: string, redraw?: boolean): void {
  flow.set(key, typed, redraw);
}
export function _zvsBkRun(isWanted: boolean): void {
  flow.set('runNow', isWanted);
}
export function _zvsBkSched(schedule: Schedule): void {
  flow.set('schedule', schedule);
}

export function _zvsBkGo(): Promise<void> {
  return flow.press('Saving…', async ({ o }, say) => {
    const saved = await ask(saveBackupSettings, { schedule: o.schedule, everyDays: daysOf(o), keep: keepOf(o) });
    if (!saved.ok) return kit.err(saved);
    o.dir = saved.backupDir || o.dir;
    void setupChanged();
    const parts: Part[] = [{ ok: true, text: `Backups run ${inWords(o)}, keeping the last ${o.keep}.` }];
    if (!o.runNow) return [...parts, { ok: null, text: 'The first one is written within a few seconds of turning this on.' }];
    say('Writing the first snapshot…');
    const written = await ask(backupNow, {});
    if (!written.ok)
      return [...parts, { ok: false, text: `The first snapshot did not get written: ${kit.err(written)} The schedule still stands.` }];
    Object.assign(o, { lastAt: written.at, lastPath: written.path });
    return [...parts, { ok: true, text: `A snapshot is written: ${written.path || o.dir}.` }];
  });
}
