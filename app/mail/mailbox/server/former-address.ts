import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Config } from '#core/shared/config.ts';
import { _ownMailIdentity } from '../shared/own-mail.ts';

const addressesIn = ({ gmailEmail, userEmail }: Config): string[] =>
  [gmailEmail, userEmail].map((address) => (address ?? '').trim().toLowerCase());

/** Those of some addresses that mail was read or sent with, and not merely typed. */
async function used({ store }: App, addresses: readonly string[]): Promise<string[]> {
  const found = new Set<unknown>();
  for (const table of ['email', 'email_send'] as const)
    await eachInSteps(await store.findLiteSoon(table, ['accountEmail']), ({ accountEmail }) =>
      found.add(String(accountEmail ?? '').toLowerCase()),
    );
  return addresses.filter((address) => found.has(address));
}

/** Whoever gets another address is still the one who wrote from the old one: that joins their aliases. */
export function keepFormerAddresses(app: App): void {
  let before = addressesIn(app.loadConfig());
  async function keep(left: readonly string[]): Promise<void> {
    const former = await used(app, left);
    await app.saveConfig((config) => {
      const missing = former.filter((address) => !_ownMailIdentity(config).emails.includes(address));
      return missing.length ? { allowedSendFrom: [config.allowedSendFrom, ...missing].filter(Boolean).join(', ') } : {};
    });
  }
  app.config.onSave((config) => {
    const now = addressesIn(config);
    const left = new Set(before.filter((address, at) => address && now[at] && now[at] !== address));
    before = now;
    if (left.size) app.after('the aliases of a new address', 0, () => keep([...left]));
  });
}
