import { route, type Route } from '#core/shared/route.ts';
import type { RecordRef } from './view.ts';

/** What a press on a row opens. */
export type NeedOpens =
  | { quote: { roomId: string; at: string } }
  | { prep: { type: string; id: string; title: string; when: string; meetingId?: string } }
  | { after: string }
  | { rec: RecordRef }
  | { brief: string }
  | { dock: 'automations' }
  | { panel: string };

/** Something that waits for the user. */
export interface NeedRow {
  kind: 'quote' | 'prep' | 'after' | 'tasks' | 'replies' | 'hot' | 'approvals' | 'bounces';
  icon?: string;
  title: string;
  sub: string;
  /** How many things it stands for. */
  n: number;
  urgent?: boolean;
  /** It stands above all others. */
  top?: boolean;
  open?: NeedOpens;
  clear?: { kind: 'bounces'; label: string; title: string };
}
/** The walkthroughs that set something up, and whether that was done. */
export type SetupDone = Partial<Record<string, boolean>>;

export const startNeeds: Route<{ mode?: 'work' | 'life' | undefined }, { ok: true; rows: NeedRow[]; setup: SetupDone; at: string }> = route(
  'GET',
  '/api/start/needs',
);
export const clearNeed: Route<{ kind: string }, { ok: true; people: number; bounces: number; tasks: number }> = route(
  'POST',
  '/api/start/needs/clear',
);
