import { domOf } from '#core/shared/domain.ts';

export interface Utm {
  source: string;
  medium: string;
  campaign?: string;
  content?: string;
}

const _UTM = new Map<string, Utm>([
  ['zovira_email', { source: 'zovira', medium: 'email' }],
  ['zones_page', { source: 'zovira', medium: 'zone', campaign: 'zones_page' }],
  ['zone_footer', { source: 'zovira', medium: 'zone', campaign: 'footer' }],
  ['zone', { source: 'zovira', medium: 'zone', campaign: 'zone' }],
]);

/** Tags an address on the product's own `site`. A foreign one stays as it is: a tag is noise in others' analytics, and breaks a signed link. */
export function _utmTag(url: string, key: string, extra: Partial<Utm> = {}, site = 'zovira.com'): string {
  if (!/^https?:\/\//i.test(url) || domOf(url) !== domOf(site) || /[?&]utm_source=/.test(url)) return url;
  const { source, medium, campaign, content } = { ...(_UTM.get(key) ?? _UTM.get('zovira_email')!), ...extra };
  const [, address = '', fragment = ''] = /^([^#]*)(.*)$/s.exec(url) ?? [];
  const rest = address.replace(/([?&])src=[^&]*&?/, '$1').replace(/[?&]$/, '');
  const tags = Object.entries({ source, medium, campaign: campaign?.slice(0, 80), content: content?.slice(0, 80) }).flatMap(
    ([name, value]) => (value ? `utm_${name}=${encodeURIComponent(value)}` : []),
  );
  return `${rest}${rest.includes('?') ? '&' : '?'}${tags.join('&')}${fragment}`;
}
