/** Pictures from the web tell their owner that a mail is read. They wait until the user loads them, or trusts the sender. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, icon } from '#core/page/kit.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { _cleanEmailAddr, _zvBareAddr, domainOf } from '../../shared/turns/names.ts';
import { inbox } from '../state.ts';

/** The messages whose pictures were loaded for this once. */
export const _emailImgOnce: Record<string, true> = {};

export function _emailTrustList(): string[] {
  return inbox._trustedSenders ?? inbox._zvCfgCache?.trustedSenders ?? [];
}

/** An entry names an address, or exactly one domain, with or without its at sign. */
export function _emailSenderTrusted(sender: string): boolean {
  const address = _zvBareAddr(sender);
  const names = [address, domainOf(address), `@${domainOf(address)}`];
  return address !== '' && _emailTrustList().some((entry) => names.includes(_cleanEmailAddr(entry)));
}

/** The one rule for wherever a mail's HTML is shown. */
export function showsPictures({ id, from, dir }: { id: string; from: string; dir?: string }): boolean {
  return dir === 'out' || _emailImgOnce[id] === true || _emailSenderTrusted(from);
}

/** A function, or the name of one on the page; anything else stands for the reader. */
type Redraw = string | (() => unknown);

async function redraw(how: Redraw, failure: string): Promise<void> {
  const found: unknown = typeof how === 'string' ? Reflect.get(window, how) : how;
  try {
    await (typeof found === 'function' ? found() : on._inboxRerenderOpenMsg());
  } catch (error) {
    on.showToast({ kind: 'error', title: failure, msg: (error as Error).message });
  }
}

/** Another window may have added to the stored list; one that can't be read is not written over. */
async function keepTrust(address: string): Promise<boolean> {
  const config = await ask(readConfig, {});
  if ('error' in config) return false;
  return (await ask(writeConfig, { trustedSenders: [...new Set([...(config.trustedSenders ?? []), address])] })).ok;
}

/** The trust holds at once, and until the page is reloaded even when it can't be saved. */
export function _emailTrustSender(sender: string, rerender: Redraw = ''): void {
  const address = _cleanEmailAddr(sender);
  if (!address) return void on.showToast({ kind: 'error', title: 'No sender address found on this message' });
  const trustedSenders = (inbox._trustedSenders = [...new Set([..._emailTrustList(), address])]);
  const config = inbox._zvCfgCache;
  if (config) config.trustedSenders = trustedSenders;
  on.showToast({ kind: 'success', title: 'Sender trusted', msg: `${address} will always show images` });
  void keepTrust(address).then(
    (isKept) => isKept || on.showToast({ kind: 'error', title: 'Trust not saved', msg: 'The setting will reset on restart' }),
  );
  on._trustRenderList();
  void redraw(rerender, 'Trust failed');
}

export function _emailImgLoadOnce(key: string, rerender: Redraw = ''): void {
  _emailImgOnce[key] = true;
  void redraw(rerender, 'Could not reload the message');
}

export function _emailImgBar(key: string, sender: string, rerender = ''): Html {
  const address = _zvBareAddr(sender);
  const trust = { label: 'Always trust sender', small: true, press: call('_emailTrustSender', address, rerender) };
  return html`<div class="img-bar">
    ${icon('ban', 's')}<span class="grow">Remote images blocked for privacy</span>
    ${button({ label: 'Load images', small: true, press: call('_emailImgLoadOnce', key, rerender) })}
    ${address && button({ ...trust, more: { title: `Always show images from ${address}`, 'data-trust': true } })}
  </div>`;
}
