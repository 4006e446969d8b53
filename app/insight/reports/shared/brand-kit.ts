import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** A named look for what leaves the app: reports, event pages, mails built from blocks. */
export interface BrandKit extends BaseRecord {
  name?: string;
  /** `#` and six hexadecimal digits, as the accent. */
  primaryColor?: string;
  accentColor?: string;
  /** A CSS list of fonts. */
  fontFamily?: string;
  /** A line for the foot of documents and mails. */
  footerText?: string;
  /** Used where a record names no kit. */
  isDefault?: boolean;
  /** The logo as a data address; empty for none. */
  logoBase64?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    brand: BrandKit;
  }
}

export const usualKit: Required<Omit<BrandKit, keyof BaseRecord>> = {
  name: '',
  primaryColor: '#0066cc',
  accentColor: '#333333',
  fontFamily: '"Helvetica Neue", Arial, sans-serif',
  footerText: '',
  isDefault: false,
  logoBase64: '',
};

export const largestLogo: number = 1024 * 1024;
/** Those that every reader of a page or a mail can show, as their media types name them. */
export const logoKinds: readonly string[] = ['png', 'jpeg', 'gif', 'webp', 'svg+xml'];

export type BrandKitToSave = Partial<Omit<BrandKit, keyof BaseRecord>> & { id?: string };
export const brandKits: Route<object, { ok: true; kits: BrandKit[] }> = route('GET', '/api/brand-kits');
export const saveBrandKit: Route<{ kit: BrandKitToSave }, { ok: true; kit: BrandKit }> = route('POST', '/api/brand-kits');
export const removeBrandKit: Route<{ id: string }, { ok: true }> = route('DELETE', '/api/brand-kits/:id');

/** The kit that a record wears: the one that it names, else the default one. */
export function brandKitOf(kits: readonly BrandKit[], brandKitId: unknown): BrandKit | undefined {
  return kits.find(({ id }) => id === brandKitId) ?? kits.find(({ isDefault }) => isDefault);
}
