import type { App } from '#core/server/app.ts';
import { isOver } from '#book/notes/shared/activity.ts';

/** Whether the owner has closed a task, or deleted it. */
export const isClosedTask =
  ({ store }: App) =>
  (id: string): boolean =>
    isOver(store.get('activity', id) ?? { status: 'done' });
