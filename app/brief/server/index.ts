import { provide, type ServerFeature } from '#core/server/feature.ts';
import { taskWhos } from './door.ts';
import { _taskWhoCtx } from './task-who.ts';

export const brief: ServerFeature = {
  services: [provide(taskWhos, ({ store }) => ({ _taskWhoCtx: (options) => _taskWhoCtx(store, options) }))],
};
