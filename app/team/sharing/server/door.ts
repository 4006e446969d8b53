import { service, type Service } from '#core/server/feature.ts';

/** This install's key pair for shares, as others see it. */
export interface ShareKeys {
  /** Publishes the public half where colleagues look for it. */
  publish(): Promise<void>;
}
export const shareKeys: Service<ShareKeys> = service('the publishing of share keys');

export interface ShareStamps {
  /** Notes on a note or an activity that it was put into a shared account, or taken out of it. Never fails the share. */
  _shareStampOrigin(entityType: string, originId: string, roomId: string, on: boolean): Promise<void>;
}
export const shareStamps: Service<ShareStamps> = service('the marks of what was shared');
