/** What was prepared for the meetings ahead, and the timer that prepares them. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { MeetingCandidate, MeetingPrep, Prepared, PrepSettings, RecordRef } from '../../shared/prep.ts';
import type { ComingMeetings } from '../door.ts';
import { aheadOf, prepState } from './candidates.ts';
import { hasText, prepare, type PrepareOptions } from './prepare.ts';
import { prepSettings, promptsFor, type Prompts } from './prompts.ts';
import { makeSweep, type Sweep } from './sweep.ts';

export interface MeetingPreps extends ComingMeetings {
  settings(): PrepSettings;
  prompts(names?: readonly string[]): Prompts;
  prepare(meeting: MeetingCandidate | null, options?: PrepareOptions): Promise<Prepared>;
  get(meetingId: string): Promise<MeetingPrep | null>;
  latestFor(type: string, id: string): Promise<MeetingPrep | null>;
  sweep(): Promise<Sweep>;
}
export const _meetingPrep: Service<MeetingPreps> = service('meeting preps');

export function makeMeetingPrep(app: App): MeetingPreps {
  const { store } = app;
  const ahead = app.use(aheadOf);
  return {
    settings: () => prepSettings(app),
    prompts: (names) => promptsFor(app, names),
    prepare: (meeting, options) => prepare(app, meeting, options),
    get: async (meetingId) => store.get('meeting_prep', await ahead.idOf(meetingId)),
    async latestFor(type, id) {
      const preps = (await store.find('meeting_prep')).filter(({ rec }) => rec.id === id && (!type || rec.type === type));
      return preps.filter(hasText).toSorted((a, b) => b.at.localeCompare(a.at))[0] ?? null;
    },
    async nextFor(type, id) {
      const isTheirs = ({ rec }: { rec: RecordRef }): boolean => rec.id === id || (type === 'company' && rec.companyId === id);
      const next = id ? (await ahead.known(7, id)).find(isTheirs) : undefined;
      if (!next) return { meeting: null, prep: null };
      const { subject = '', startsAt = '', rec } = next;
      const { ok: ready = false, at = '', error = '' } = prepState(store.get('meeting_prep', next.id)) ?? {};
      const dateOnly = /^\d{4}-\d{2}-\d{2}$/.test(startsAt);
      return {
        meeting: { id: next.id, subject: (subject || 'Meeting').slice(0, 200), startsAt, dateOnly, name: rec.name.slice(0, 160) },
        prep: { ready, at, error: ready ? '' : error.slice(0, 200) },
      };
    },
    async accountsMet(days) {
      const met = await ahead.candidates(days);
      return met.flatMap(({ rec, startsAt = '' }) => {
        const companyId = rec?.type === 'company' ? rec.id : rec?.companyId;
        return companyId ? [{ companyId, startsAt }] : [];
      });
    },
    sweep: makeSweep(app),
  };
}
