import type { Config } from '#core/shared/config.ts';
import { domOf } from '#core/shared/domain.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { cleanLook, type SavedLook } from './site-look.ts';

/** `clean` adds nothing to the page; `editorial` is serif on warm paper; `midnight` is light on deep blue. */
export const LOOKS = ['clean', 'editorial', 'midnight'] as const;
export type LookName = (typeof LOOKS)[number];

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** For zones that never picked: a look's name, or `site:` and the id of a saved look. */
    zoneLook: string;
  }
}

type Default = { ok: true; look: string; looks: readonly LookName[] };
export const defaultLook: Route<object, Default> = route('GET', '/api/zone-look');
export const setDefaultLook: Route<{ look: string }, Default> = route('POST', '/api/zone-look');

export function normLook(value: unknown): LookName | '' {
  return (
    LOOKS.find(
      (name) =>
        name ===
        String(value ?? '')
          .trim()
          .toLowerCase(),
    ) ?? ''
  );
}

export function siteId(value: unknown): string {
  return /^site:(.+)$/.exec(String(value ?? '').trim())?.[1] ?? '';
}

export function siteOf({ siteLooks }: Config, id: string | undefined): SavedLook | undefined {
  return id ? siteLooks?.find((saved) => saved?.id === id) : undefined;
}

/** A look value in its normal form; empty when it names no look that exists. */
export function knownLook(config: Config, value: unknown): string {
  return siteOf(config, siteId(value)) ? `site:${siteId(value)}` : normLook(value);
}

/** The id of the first saved look of this domain, of one below it or of one above it. */
export function lookForDomain({ siteLooks = [] }: Config, domain: unknown): string {
  const wanted = domOf(domain);
  if (!wanted.includes('.')) return '';
  const isKin = (host: string): boolean => host === wanted || host.endsWith(`.${wanted}`) || wanted.endsWith(`.${host}`);
  return siteLooks.find(({ host, look }) => isKin(domOf(host)) && cleanLook(look))?.id ?? '';
}

type Worn = Pick<ZonePayload, 'look' | 'lookSet' | 'siteLookId' | 'siteLook'>;

function wearSite(config: Config, siteLookId: string | undefined): Worn | undefined {
  const siteLook = cleanLook(siteOf(config, siteLookId)?.look);
  return siteLook && siteLookId ? { look: 'site', siteLookId, siteLook } : undefined;
}

function wearNamed(value: unknown): Worn | undefined {
  return normLook(value) ? { look: normLook(value) } : undefined;
}

/** What the zone picked earlier. A saved look is read again; once it is deleted, the zone keeps its own copy. */
function earlierPick({ look, lookSet, siteLookId, siteLook: copy }: ZonePayload, config: Config): Worn | undefined {
  if (!lookSet) return undefined;
  if (look !== 'site') return wearNamed(look);
  const siteLook = cleanLook(copy);
  return wearSite(config, siteLookId) ?? (siteLook && { look, siteLook, ...(siteLookId && { siteLookId }) });
}

/** A Work Zone has a layout of its own, which only a website's look may dress. */
function workLook({ work }: ZonePayload, config: Config): Worn | undefined {
  const partners = work?.['lens'] === 'partner' ? lookForDomain(config, work['partnerDomain']) : '';
  return wearSite(config, partners || siteId(config.zoneLook));
}

function lookFor(payload: ZonePayload, config: Config, chosen: string | undefined): Worn | undefined {
  if (payload.booking) return undefined;
  if (payload.zoneKind === 'work') return workLook(payload, config);
  // The same look once more is no new pick: it may have been deleted meanwhile.
  const isNew = chosen !== undefined && !(payload.lookSet && payload.siteLookId && siteId(chosen) === payload.siteLookId);
  const picked = isNew ? (wearSite(config, siteId(chosen)) ?? wearNamed(chosen)) : earlierPick(payload, config);
  if (picked) return { ...picked, lookSet: 1 };
  return wearSite(config, siteId(config.zoneLook)) ?? (normLook(config.zoneLook) === 'clean' ? undefined : wearNamed(config.zoneLook));
}

/** Writes into a payload the look that it wears; `chosen` is a new pick. A second stamp changes nothing. */
export function stampLook(payload: ZonePayload, config: Config, chosen?: string): ZonePayload {
  if (typeof payload !== 'object' || payload === null || Array.isArray(payload)) return payload;
  const worn = lookFor(payload, config, chosen);
  for (const field of ['look', 'lookSet', 'siteLookId', 'siteLook'] as const) delete payload[field];
  return Object.assign(payload, worn);
}
