import manifest from '../../../package.json' with { type: 'json' };

export const appVersion: string = manifest.version;

/** How the app names itself to the servers it asks. */
export function _zvUA(): string {
  return `Mozilla/5.0 (compatible; zovira/${appVersion})`;
}
