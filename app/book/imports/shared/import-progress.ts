import { route, type Route } from '#core/shared/route.ts';

export type Progress =
  | { running: false }
  | {
      running: true;
      total: number;
      done: number;
      /** When it began and when it last went on, in milliseconds. */
      startedAt: number;
      at: number;
    };

export const readImportProgress: Route<object, Progress> = route('GET', '/api/import/progress');
