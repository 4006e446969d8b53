import type { App } from '#core/server/app.ts';
import { aheadOf } from '../prep/candidates.ts';
import { ended } from './calendar.ts';

export type LateMatch = (span: { from: number; to: number }) => Promise<void>;

/**
 * Finds whom meetings were with that were over before anybody looked, as when they came onto the calendar while the computer
 * slept, or whose people were put on file only afterwards.
 */
export function makeLateMatch(app: App): LateMatch {
  const { store } = app;
  const version = (): string => (['meeting', 'contact', 'company', 'partner'] as const).map((type) => store.tableVersion(type)).join();
  let looked = '';
  return async (span) => {
    const now = version();
    if (looked === now) return;
    for (const meeting of await ended(app, span)) {
      if (meeting.rec || meeting.source !== 'outlook' || meeting.loggedAs || meeting.isPrivate) continue;
      const { rec } = await app.use(aheadOf).match(meeting);
      if (rec) await store.patch('meeting', meeting.id, { rec }, { actor: 'system' });
    }
    looked = now;
  };
}
