import { service, type Service } from './feature.ts';

/** Ends the server so that whatever keeps it starts it again. Null where nothing does. */
export const restart: Service<(() => void) | null> = service('the restart');
/** Ends the server for good. Null where a desktop shell looks after it. */
export const stop: Service<(() => void) | null> = service('the stop');
