import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { scheduledBackup } from '#book/backup/server/door.ts';
import { backupNow } from '../shared/backup-now.ts';

export const answerBackupNow: Answered = answer(backupNow, {}, async (_, app) => {
  if ((app.loadConfig().backupSchedule ?? 'off') === 'off')
    return refuse(400, 'Turn the schedule on first — a backup on its own would be the last one you ever get.');
  try {
    return { ok: true, ...(await app.use(scheduledBackup).writeNow()) };
  } catch (error) {
    const reason = reasonOf(error);
    app.log(`[backup] the first snapshot was not written: ${reason}`);
    return refuse(400, /[.!?]$/.test(reason) ? reason : `${reason}.`);
  }
});
