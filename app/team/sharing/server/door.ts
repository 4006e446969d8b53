import { service, type Service } from '#core/server/feature.ts';

/** This install's key pair for shares, as others see it. */
export interface ShareKeys {
  /** Publishes the public half where colleagues look for it. */
  publish(): Promise<void>;
}
export const shareKeys: Service<ShareKeys> = service('the publishing of share keys');
