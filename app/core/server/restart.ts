import { service, type Service } from './feature.ts';

/** Ends the server so that whatever keeps it starts it again. It is provided only where something does. */
export const restart: Service<() => void> = service('the restart');
/** Ends the server for good. It is provided only where no desktop shell looks after it. */
export const stop: Service<() => void> = service('the stop');
