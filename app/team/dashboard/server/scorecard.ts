import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { ownName } from '#core/shared/self.ts';
import * as fiscal from '#book/deals/shared/fiscal-quarters.ts';
import { transport } from '#team/sharing/server/door.ts';
import { _transportActive } from '#team/sharing/shared/transport-settings.ts';
import { _telemetryOn } from '#team/usage/shared/config.ts';
import { pointsOf, type Scorecard } from '../shared/scorecard.ts';
import { endOfDay } from '../shared/windows.ts';
import { computeScorecard } from './door.ts';
import { gather } from './gather/gather.ts';
import { _tsFiscalStart } from './roster.ts';

export async function ownScorecard(app: App): Promise<Scorecard> {
  const config = app.loadConfig();
  const now = endOfDay(app.now());
  const start = _tsFiscalStart(app);
  const quarter = fiscal.of(now, start);
  let first = quarter;
  while (first.q > 1) first = fiscal.before(first, start);
  const all = await gather(app, { since: quarter.start, until: now, label: '' }, { ownOnly: true, forOthers: true });
  const won = all.deals.filter(({ outcome, closedAt }) => outcome === 'won' && closedAt >= first.start && closedAt <= now);
  const revenue = (since: number): number => won.reduce((sum, { closedAt, amount }) => sum + (closedAt >= since ? amount : 0), 0);
  const [row] = all.reps;
  const metrics = {
    revenueQTD: revenue(quarter.start),
    revenueYTD: revenue(first.start),
    dealsWon: row?.won ?? 0,
    dealsNew: row?.opsNew ?? 0,
    dealsAdvanced: row?.opsAdvanced ?? 0,
    meetingsHeld: row?.meetingsHeld ?? 0,
    callsMade: row?.calls ?? 0,
    callsBooked: row?.callsBooked ?? 0,
    leadsConverted: row?.leadsConverted ?? 0,
    contactsAdded: row?.contacts ?? 0,
    notesLogged: row?.notes ?? 0,
    emailsSent: row?.emails ?? 0,
    minutesInApp: config.statMinutes ?? 0,
  };
  const { userEmail: email = '', avatar = '' } = config;
  const ends = { quarterEnd: quarter.end, yearEnd: fiscal.months(new Date(now), start).at(-1)!.getTime() - 1 };
  return { name: ownName(config), email, avatar, points: pointsOf(metrics), metrics, ...ends };
}

/** Sends the user's scorecard to the manager of each Sales Room that they are a member of; gives the number sent. Never throws. */
export async function pushTeamStats(app: App): Promise<number> {
  const config = app.loadConfig();
  const { installId = '', userEmail = '' } = config;
  const me = userEmail.trim().toLowerCase();
  if (!_telemetryOn(config) || !_transportActive(config) || !me) return 0;
  try {
    const rooms = (await app.store.find('shared_room', { rootType: 'team' })).filter(
      ({ managerInstallId, collaborators = [] }) =>
        managerInstallId !== installId && collaborators.some(({ email = '' }) => email.toLowerCase() === me),
    );
    if (!rooms.length) return 0;
    const scorecard = await app.use(computeScorecard)();
    let sent = 0;
    for (const { id: roomId, managerEmail = '' } of rooms) {
      const toEmail = managerEmail.trim().toLowerCase();
      if (!toEmail || toEmail === me) continue;
      try {
        await app
          .use(transport)
          .shareHubPush({ kind: 'team_stats', id: `tstat_${roomId}_${installId}`, toEmail, fromEmail: me, roomId, scorecard });
        sent += 1;
      } catch (error) {
        app.log(`[team_stats] push failed: ${reasonOf(error)}`);
      }
    }
    return sent;
  } catch (error) {
    app.log(`[team_stats] the scorecard could not be worked out: ${reasonOf(error)}`);
    return 0;
  }
}
