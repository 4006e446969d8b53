/** When the agents run, and a run itself. */
import type { App } from '#core/server/app.ts';
import { withCallerMark } from '#core/server/caller-mark.ts';
import { service, type Service } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { onlyGiven } from '#core/shared/only-filled.ts';
import { agentMark } from '#ai/models/shared/audit-log.ts';
import { dayFrom, HOUR } from '../shared/days.ts';
import type { Wish } from '../shared/proposal.ts';
import type { Running, RunSummary, Trigger } from '../shared/runs.ts';
import { defaultSettings, type AgentSettings, type SettingsPatch } from '../shared/settings.ts';
import { runsOver, wholeBook, type AccountScope } from './account.ts';
import { proposals } from './door.ts';
import { Halt, makeContexts, turnedOff } from './job-context.ts';
import { endOvertaken } from './overtaken.ts';
import { nowOf } from './rows.ts';

const betweenIdleRuns = 6 * HOUR;
const runsKept = 20;
/** What a computer that wakes needs to find its network and to fetch the mail of the night. */
const afterWaking = 5 * 60_000;

export const settings = (app: App): AgentSettings => ({ ...defaultSettings, ...app.loadConfig().qvl });

export async function saveSettings(app: App, patch: SettingsPatch): Promise<AgentSettings> {
  const given = onlyGiven(patch);
  const saving = app.saveConfig(({ qvl }) => ({ qvl: { ...(patch.enabled && { enabledAt: nowOf(app) }), ...qvl, ...given } }));
  await saving.catch((failure) => {
    app.log(`[qvl] settings: ${reasonOf(failure)}`);
    throw new Refusal('the Quorvel settings were not saved');
  });
  // Whatever shows the agents follows their runs, in every window.
  app.broadcast({ type: 'data', tables: { qvl_run: 1 } });
  return settings(app);
}

async function askJobs(app: App, runId: string, scope: AccountScope | null): Promise<RunSummary> {
  const [queue, chosen] = [app.use(proposals), settings(app)];
  const summary: RunSummary = { proposals: 0, auto: 0, dry: !chosen.enabled, halted: '', jobs: {} };
  const contextFor = makeContexts(app, chosen, scope, summary.jobs);

  async function store(wish: Wish): Promise<void> {
    if (!wish.status && !wish.replaces && (await queue.busy(wish))) return;
    const { id } = await queue.propose(wish, runId, summary.dry);
    if (wish.status) return;
    if (wish.replaces) await queue.collapse();
    summary.proposals += 1;
    // The queue knows whether a standing rule covers it.
    const acted = await queue.execute(id, 'auto');
    if (acted.ok && !acted.handoff) summary.auto += 1;
  }

  for (const job of app.gather('agentJobs').flat()) {
    if (chosen.enabled && !settings(app).enabled) return { ...summary, halted: turnedOff };
    const ctx = contextFor(job.name);
    if ((scope && !job.forAccounts) || (job.kind && ctx.off(job.kind))) continue;
    try {
      await withCallerMark(agentMark(job.name), async () => {
        for await (const wish of job.propose(ctx)) await store({ job: job.name, ...wish });
      });
    } catch (failure) {
      // The others may need no AI, such as the mails for tomorrow's showings.
      if (failure instanceof Halt) summary.halted = failure.message;
      else summary.jobs[job.name] = { ...summary.jobs[job.name], error: reasonOf(failure) };
    }
  }
  return summary;
}

export interface Scheduler {
  running(): Running | null;
  /** Somebody is at work in a window. */
  beat(): void;
  idleMs(): number;
  /** Refused while another is going. */
  run(trigger: Trigger, scope?: AccountScope, why?: string): Promise<RunSummary>;
  /** Starts the run that is due, if any. */
  tick(): Promise<void>;
}
export const scheduler: Service<Scheduler> = service('the agents’ clock');

export function makeScheduler(app: App): Scheduler {
  let running: Running | null = null;
  let lastHeartbeat = app.now();
  let lastTick = app.now();
  /** When the run comes that was due while the computer slept; 0 for none. */
  let lateRunAt = 0;
  const idleMs = (): number => app.now() - lastHeartbeat;

  async function run(trigger: Trigger, scope?: AccountScope, why?: string): Promise<RunSummary> {
    if (running) throw new Refusal('The agents are running already. Try again when they are done.');
    const going = { id: newId('qvl_', 6), trigger, scope: scope ? { type: scope.type, id: scope.id, cid: scope.cid } : null };
    const [startedAt, over] = [nowOf(app), scope ? scope.cid || scope.id : wholeBook];
    running = going;
    try {
      await app.use(proposals).expire();
      await endOvertaken(app);
      const summary = await askJobs(app, going.id, scope ?? null);
      await app.store.put('qvl_run', { ...going, ...summary, startedAt, endedAt: nowOf(app), over, why }, { actor: 'system' });
      for (const { id } of (await runsOver(app, over)).slice(runsKept)) await app.store.remove('qvl_run', id, { actor: 'system' });
      return summary;
    } finally {
      running = null;
    }
  }

  /** The past runs are read from their rows, so a restart brings none a second time. */
  async function dueTrigger(): Promise<Trigger | undefined> {
    const { enabled, hour, idleMin } = settings(app);
    if (!enabled) return undefined;
    const now = new Date(app.now());
    const runs = await runsOver(app, wholeBook);
    const ranAtTheHour = runs.some(({ trigger, startedAt }) => trigger === 'hour' && dayFrom(Date.parse(startedAt)) === dayFrom(+now));
    // An hour that the clocks leave out in spring is the next one that night.
    const past = +now - new Date(now).setHours(hour, 0, 0, 0);
    if (past >= 0 && past < 5 * 60_000 && !ranAtTheHour) return 'hour';
    // A clock that has been set back since may have dated some ahead.
    const lastRunAt = runs.map(({ endedAt }) => Date.parse(endedAt)).find((at) => at <= +now) ?? 0;
    if (lateRunAt > +now) return undefined;
    const isDue = lateRunAt > 0 || idleMs() >= idleMin * 60_000;
    lateRunAt = 0;
    return isDue && +now - lastRunAt >= betweenIdleRuns ? 'idle' : undefined;
  }

  return {
    running: () => running,
    beat: () => void (lastHeartbeat = app.now()),
    idleMs,
    run,
    async tick() {
      // The clock ticks every minute while the computer is awake. Many a laptop sleeps before it was idle for long enough, so
      // its run comes late, whoever is at work by then.
      const slept = app.now() - lastTick;
      lastTick = app.now();
      if (slept >= settings(app).idleMin * 60_000) lateRunAt = lastTick + afterWaking;
      // Behind the App Lock no AI can be asked, and a run in vain would put off the next.
      if (app.config.isLocked()) return;
      try {
        const trigger = running ? undefined : await dueTrigger();
        if (trigger && !running) await run(trigger);
      } catch (failure) {
        app.log(`[qvl] tick: ${reasonOf(failure)}`);
      }
    },
  };
}
