import { on } from '#core/page/handlers.ts';
import type { ActivityType } from '../shared/activity-types.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    /** The user's own list, as Settings hold it; empty until it is read, or when there is none. */
    _activityTypes: readonly ActivityType[];
  }
}
on._activityTypes = [];
