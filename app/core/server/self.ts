import { ownName } from '#core/shared/self.ts';
import type { ConfigStore } from './config.ts';

/** This install and the person who uses it, as far as the configuration tells. */
export interface Self {
  installId: string;
  name: string;
  email: string;
}

/** Reads the configuration again only when it was saved or unlocked since. */
export function makeSelf(config: Pick<ConfigStore, 'load' | 'version'>): () => Self {
  let version: number | undefined;
  let self: Self = { installId: '', name: '', email: '' };
  return () => {
    if (version !== config.version()) {
      const own = config.load();
      const { installId = '', userEmail = '' } = own;
      self = { installId, name: ownName(own), email: userEmail.trim().toLowerCase() };
      version = config.version();
    }
    return self;
  };
}
