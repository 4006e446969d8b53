import type { CheckedAddress, Published, SiteChanges, Tested } from '../../shared/website-routes.ts';
import type { StarterKind } from '../../shared/website.ts';
import { S } from '../builder/state.ts';

export type Refusal = { ok: false; error: string };

/** The walkthrough through which a site goes online, or its changes do. */
export interface Walk {
  mode: 'launch' | 'update';
  /** Counted from 1. */
  step: number;
  choice: 'free' | 'own';
  /** The site's own address, while the free one is chosen. */
  domain?: string;
  /** For a site that is still to be made. */
  kind?: StarterKind;
  newName?: string;
  error: string;
  busy: boolean;
  busyText: string;
  test?: Tested | Refusal | undefined;
  testing?: boolean;
  /** Keeping the site up to date was switched on once in this opening. */
  autoSet?: boolean;
  projectDraft?: string;
  projectErr?: string;
  addr?: CheckedAddress | Refusal | undefined;
  addrBusy?: boolean;
  freeCheck?: CheckedAddress | Refusal | undefined;
  domainCheck?: CheckedAddress | Refusal | undefined;
  result?: Published | Refusal | undefined;
  changes?: SiteChanges | Refusal | undefined;
}

export const lastStep = ({ mode }: Walk): number => (mode === 'launch' ? 6 : 3);

export const hostOf = (address: string): string => /^https?:\/\/([^/?#]+)/i.exec(address)?.[1] ?? address;
const freeDomain = 'web.app';
export const freeEnding: string = `.${freeDomain}`;

/** The address that the hosting gives every site; empty while the site has no name there. */
export function freeUrl(): string {
  const name = S.site?.publish.firebaseSite || S.status?.suggestSite;
  return name ? `https://${name}.${freeDomain}` : '';
}
export const liveUrl = (): string => {
  const { result, domainCheck } = S.wiz ?? {};
  if (domainCheck?.ok) return domainCheck.url;
  return (result?.ok && result.url) || S.site?.publish.lastUrl || freeUrl();
};
/** What the site shows in the place of forms that are off. */
export const reachedAt = (): string => S.site?.contact.email || S.site?.contact.phone || '';
