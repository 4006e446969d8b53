import type { Config } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';
import { xmlText } from '#core/shared/xml-text.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** HTML or plain text; `{{org_logo}}` stands for the logo. */
    signature: string;
    /** The organization's logo as a data address, and the address of one that is hosted. */
    orgLogo: string;
    orgLogoUrl: string;
    /** A PNG copy of a logo that mail programs don't draw. */
    orgLogoPng: string;
  }
}
export type Signing = Pick<Config, 'signature' | 'orgLogo' | 'orgLogoUrl' | 'orgLogoPng'>;

/** The logo as a picture of the app's own, which a page may draw on a canvas. */
export const orgLogoBytes: Route<object, Blob> = route('GET', '/api/org/logo-bytes');

export const logoToken = '{{org_logo}}';

/** The logo as it was given: the hosted one, else the uploaded one; empty when there is none. */
export function logoOf({ orgLogo, orgLogoUrl }: Signing): string {
  return orgLogoUrl?.trim() || orgLogo || '';
}

/** Mail programs draw no SVG, and Outlook none of the newer forms that websites use. */
export const needsPng = (logo: string): boolean => /^data:image\/(?:svg|webp|avif)|^[^?#]*\.(?:svg|webp|avif)(?:[?#]|$)/i.test(logo);

/** The logo that a mail shows: its copy, where it needs one that has been made. */
export function mailLogoOf(signing: Signing): string {
  const logo = logoOf(signing);
  return (needsPng(logo) && signing.orgLogoPng) || logo;
}

/** Whether a text is HTML; an address in angle brackets is no tag. */
export function holdsTags(text: string): boolean {
  return /<[a-z][a-z0-9]*[\s/>]/i.test(text);
}

/** Whether HTML says itself where its lines end. A text that was typed, with a link or a logo in it, doesn't. */
const laysOut = (text: string): boolean => /<(?:br|p|div|table|ul|ol|pre|hr|h[1-6]|blockquote|center)(?=[\s/>])/i.test(text);

/** A text that was typed, with its lines as they were. What was copied from elsewhere may be broken anywhere, and stays as it shows. */
export function withLineEnds(text: string): string {
  if (laysOut(text)) return text;
  // A long tag may itself go over several lines.
  return text.replace(/<[a-z/][^>]*>|(?:\r?\n)+/gi, (found) =>
    found.startsWith('<') ? found : found.replaceAll('\r', '').length > 1 ? '<br><br>' : '<br>',
  );
}

/** A text as HTML that shows its lines; HTML stays what it is. */
export const asHtml = (text: string): string => (holdsTags(text) ? withLineEnds(text) : `<div>${withLineEnds(xmlText(text))}</div>`);

/** An address in angle brackets, as people type it, beside tags of which it is none: "Ann <ann@acme.com>". */
export function keepAddresses(text: string): string {
  return text.replace(/<(?=[^\s<>"'=]*(?:@|:\/\/)[^\s<>"']*>)/g, '&lt;');
}

/** The saved signature with the logo in its place, or above it where it names none; empty when none is saved. */
export function signatureHtml(config: Signing): string {
  const saved = config.signature?.trim() ?? '';
  if (!saved) return '';
  const text = holdsTags(saved) ? keepAddresses(saved) : saved.replaceAll('<', '&lt;');
  const written = withLineEnds(text);
  const source = mailLogoOf(config).replaceAll('"', '%22');
  const logo = source && `<img src="${source}" alt="Logo" style="max-height:60px;border:0;display:block;margin-bottom:6px">`;
  return saved.includes(logoToken) ? written.replaceAll(logoToken, () => logo) : logo + written;
}

/** The same for a mail that is written without an editor. The mark keeps it out of later quotes; a signature of plain text needs none. */
export function markedSignature(config: Signing): string {
  const signature = signatureHtml(config);
  return holdsTags(signature) ? `<span data-zv-sig="1">${signature}</span>` : signature;
}

const signedParagraph = /<p\b([^<>]*)>((?:(?!<\/?p\b)[^])*?\{\{\s*signature\s*\}\}(?:(?!<\/?p\b)[^])*)<\/p>/gi;

/** A paragraph ends where a block begins, so a signature of several lines would fall out of its mark there. */
export function makeRoomFor(signature: string, html: string): string {
  return holdsTags(signature) ? html.replace(signedParagraph, '<div$1>$2</div>') : html;
}
