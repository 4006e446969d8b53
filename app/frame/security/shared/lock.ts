import { route, type Route } from '#core/shared/route.ts';

declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** The App Lock was engaged: no window may go on showing what it holds. */
    app_lock: object;
  }
}

/** Answered also while the App Lock is engaged; a refusal's sentence is shown as it is. */
export const lockState: Route<object, { ok: true; hasPassphrase: boolean; locked: boolean }> = route('GET', '/api/lock/state');
export const unlock: Route<{ passphrase: string }, { ok: true }> = route('POST', '/api/lock/unlock');
export const lockNow: Route<object, { ok: true }> = route('POST', '/api/lock/now');
/** `current` is asked for when a passphrase is already set. */
export const setPassphrase: Route<{ passphrase: string; current?: string }, { ok: true }> = route('POST', '/api/lock/set');
export const removePassphrase: Route<{ current: string }, { ok: true }> = route('POST', '/api/lock/remove');
