// Rooms in which a manager's people compete on a board of points, and talk.
import { route, type Route } from '#core/shared/route.ts';
import type { Leaderboard, ScoreMetric } from '#team/dashboard/shared/scorecard.ts';
import type { SharedRoom } from '#team/sharing/shared/share-routes.ts';

export interface Reward {
  /** The points at which it is earned. */
  threshold: number;
  reward: string;
}
declare module '#team/sharing/shared/share-routes.ts' {
  interface SharedRoom {
    /** Of a Sales Room: what its first and its last are called. */
    winnerLabel?: string;
    loserLabel?: string;
    /** By metric; only targets above 0 count. */
    goals?: Partial<Record<string, number>>;
    /** Revenue to be closed in this quarter and in the year, by a member's address in lower case. */
    quotaQ?: Record<string, number>;
    quotaA?: Record<string, number>;
    rewards?: Reward[];
  }
}

export type MetricKey = ScoreMetric | 'minutesInApp';
/** What goals can be set for, as the board names it. */
export const metricLabels: Record<MetricKey, { icon: string; label: string }> = {
  revenueQTD: { icon: '💵', label: 'Revenue closed' },
  dealsWon: { icon: '🏆', label: 'Deals won' },
  dealsNew: { icon: '🌱', label: 'New deals' },
  dealsAdvanced: { icon: '⏩', label: 'Deals moved on' },
  meetingsHeld: { icon: '🤝', label: 'Meetings held' },
  callsMade: { icon: '📞', label: 'Calls made' },
  callsBooked: { icon: '📅', label: 'Calls booked' },
  leadsConverted: { icon: '✨', label: 'Leads converted' },
  contactsAdded: { icon: '👤', label: 'Contacts added' },
  notesLogged: { icon: '📝', label: 'Notes' },
  emailsSent: { icon: '✉️', label: 'Emails sent' },
  minutesInApp: { icon: '⏱', label: 'Time in the app' },
};

export interface Member {
  email: string;
  name: string;
}
export interface NewRoom {
  title: string;
  members: Member[];
  winnerLabel: string;
  loserLabel: string;
}
export interface Board {
  ok: true;
  room: SharedRoom;
  leaderboard: Leaderboard;
  /** The viewer decides on the room. */
  iManage: boolean;
  /** The viewer's address. */
  me: string;
}
export const createRoom: Route<NewRoom, { ok: true; room: SharedRoom }> = route('POST', '/api/team-room/create');
/** With `again` a board that is open is only read anew; else the viewer's own numbers are sent too. */
export const getRoom: Route<{ roomId: string; again?: boolean }, Board> = route('GET', '/api/team-room/get');
export const saveGoals: Route<{ roomId: string; goals: Record<string, number> }, { ok: true; room: SharedRoom }> = route(
  'POST',
  '/api/team-room/goals',
);
export type RoomSettings = Pick<SharedRoom, 'title' | 'winnerLabel' | 'loserLabel' | 'quotaQ' | 'quotaA' | 'rewards' | 'fiscalStartMonth'>;
export const saveRoomSettings: Route<{ roomId: string } & RoomSettings, { ok: true; room: SharedRoom }> = route(
  'POST',
  '/api/team-room/settings',
);

/** Makes a record that came in a chat one of the user's own. */
export const importShared: Route<{ type: string; payload: { readonly [field: string]: unknown } }, { ok: true; type: string; id: string }> =
  route('POST', '/api/chat/import-shared');
