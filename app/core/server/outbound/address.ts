import ipaddr from 'ipaddr.js';

/** To find by trying that a name is no address takes long, and a newsletter holds hundreds of names. */
const isNumeric = /^\d[\da-fx.]*$|:/i;

/** The address without the form that carries IPv4 inside IPv6; nothing for what is a name. */
export function parseAddress(text: string): ipaddr.IPv4 | ipaddr.IPv6 | undefined {
  const bare = text.replace(/^\[|\]$/g, '');
  return isNumeric.test(bare) && ipaddr.isValid(bare) ? ipaddr.process(bare) : undefined;
}

/** Whether an address lies on the public internet: not this machine, its network or any reserved range. */
export function isPublicAddress(address: string): boolean {
  return parseAddress(address)?.range() === 'unicast';
}

export function isLoopback(host: string): boolean {
  return host === '127.0.0.1' || host === 'localhost' || parseAddress(host)?.range() === 'loopback';
}

/** What can be told of an address from outside before its name is resolved. */
export function _feedUrlOk(address: string, mayReach: (address: string) => boolean = isPublicAddress): boolean {
  const url = URL.parse(address);
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') return false;
  if (parseAddress(url.hostname)) return mayReach(url.hostname);
  return !/(^|\.)(localhost|local|internal)\.?$/.test(url.hostname);
}
