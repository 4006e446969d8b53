import type { Config } from '#core/shared/config.ts';

/** Whether this install was set up as the owner's. */
export function _ownerCapable({ ownerSecret }: Config): boolean {
  return Boolean(ownerSecret);
}
