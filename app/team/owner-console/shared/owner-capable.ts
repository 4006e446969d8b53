import type { Config } from '#core/shared/config.ts';
import './config.ts';

/** Whether this install was set up as the owner's. */
export function _ownerCapable({ ownerCapable }: Config): boolean {
  return ownerCapable === true;
}
