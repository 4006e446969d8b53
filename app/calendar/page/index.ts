import { expose, on } from '#core/page/handlers.ts';
import type { ActivityType } from '../shared/activity-types.ts';
import './activities/section.ts';
import './calendar.css';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {
    /** The user's own list, as Settings hold it; empty until it is read, or when there is none. */
    _activityTypes: readonly ActivityType[];
  }
}
expose(handlers);
on._activityTypes = [];
