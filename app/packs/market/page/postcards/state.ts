import type { Mailing, MailerOptions, MailerPreview, MailingRequest } from '../../shared/postcard.ts';

/** A mailing as it is edited in the window. */
export interface EditedMailing {
  kind: string;
  listingId: string;
  /** Who gets it: an `area` of the patch, a `zip`, or the homes `around` the listing. */
  mode: string;
  key: string;
  source: string;
  zip: string;
  feet: number | string;
  homesOnly: boolean;
  who: string;
  skipCompanies: boolean;
  orResident: boolean;
  addressed: boolean;
  message: string;
  headline: string;
  license: string;
}

export const _mlrState: {
  opts: MailerOptions | null;
  spec: EditedMailing | null;
  prev: MailerPreview | null;
  built: { mailer: Mailing } | null;
  busy: '' | 'preview' | 'build';
  /** Files are being made, whatever is previewed meanwhile. */
  building: boolean;
  err: string;
  /** What is lacking for a preview. */
  note: string;
  /** The number of the latest request for a preview. */
  seq: number;
} = { opts: null, spec: null, prev: null, built: null, busy: '', building: false, err: '', note: '', seq: 0 };

/** What the server is asked for. */
export function _mlrBody(spec: EditedMailing): MailingRequest {
  const { kind, mode, key, source, zip, feet, homesOnly, skipCompanies, orResident, addressed, who, message, headline, license } = spec;
  const listingId = kind === 'market' ? '' : spec.listingId;
  return {
    kind,
    listingId,
    audience: { mode, key, source, zip: zip.trim(), listingId, feet: Number(feet) || 1320 },
    homesOnly,
    skipCompanies,
    orResident,
    addressed,
    who: who as 'everyone',
    message,
    headline,
    license,
  };
}

/** What a window begins with that was opened for a listing, for an area, or for neither. */
export function firstSpec({ listings, areas, sources, license }: MailerOptions, seed: { listingId?: string; key?: string }): EditedMailing {
  const listing = listings.find(({ id }) => id === seed.listingId);
  const area = areas.find(({ key }) => key === seed.key);
  const onlyCounties = areas.every(({ kind }) => kind === 'county');
  return {
    kind: listing?.suggest ?? 'market',
    listingId: (listing ?? listings[0])?.id ?? '',
    mode: listing ? 'around' : !area && onlyCounties ? 'zip' : 'area',
    key: (area ?? areas[0])?.key ?? '',
    source: area?.source ?? sources[0]?.id ?? '',
    zip: '',
    feet: 1320,
    homesOnly: true,
    who: 'everyone',
    skipCompanies: false,
    orResident: true,
    addressed: false,
    message: '',
    headline: '',
    license,
  };
}
