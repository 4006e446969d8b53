// A contractor's job, as its customer's page tells of it.
import { route, type Route } from '#core/shared/route.ts';

/** The record types whose records belong to a project; the pack for contractors brings them. */
export const projectTypes = ['daily_log', 'change_order', 'bid', 'punch_item', 'inspection'] as const;
export type ProjectType = (typeof projectTypes)[number];

/** A reader's tick on a step that asks for an approval. */
export interface Tick {
  done?: boolean;
  at?: string;
  name?: string;
}
export interface Approval {
  id: string;
  at: string;
  name: string;
}
export type Approvals = Record<'change_order' | 'bid', Approval[]>;

const keys = { co: 'change_order', bid: 'bid' } as const;
export const approvalId = (type: keyof Approvals, id: string): string => `${type === 'bid' ? 'bid' : 'co'}_${id}`;

/** What readers approved, by the steps that they ticked. */
export function approvalsFrom(taskState: Readonly<Record<string, Tick>>): Approvals {
  const approved: Approvals = { change_order: [], bid: [] };
  for (const [taskId, { done, at = '', name = '' }] of Object.entries(taskState)) {
    const [, key, id] = /^(co|bid)_(.{1,60})$/s.exec(taskId) ?? [];
    if (done && key && id) approved[keys[key as keyof typeof keys]].push({ id, at: at.slice(0, 40), name: name.slice(0, 120) });
  }
  return approved;
}

export interface Photo {
  id: string;
  filename: string;
}
export const projectPhotos: Route<{ projectId: string }, { ok: true; photos: Photo[] }> = route('GET', '/api/zone/project-photos');
