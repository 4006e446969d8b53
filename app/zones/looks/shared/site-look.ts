import { hex } from '#core/shared/colour.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { PageFacts } from '#core/shared/shell.ts';

export const colourRoles = [
  'bg',
  'text',
  'accent',
  'accent2',
  'button',
  'buttonText',
  'surface',
  'muted',
  'header',
  'headerText',
  'heading',
  'deep',
] as const;
export type Colours = { [Role in (typeof colourRoles)[number]]?: string } & { bg: string; text: string; accent: string };

export interface FontSlot {
  /** The family to load from the font library; empty for the reader's own. */
  name: string;
  source: 'google' | 'system';
  /** The family that the site asks for, where `name` is not it; `close` when `name` stands in for it. */
  wanted?: string;
  close?: true;
}
export interface Paint {
  gradient?: string;
  image?: string;
}

/** The colours, fonts and button shape of a website. Every value is safe to write into a style sheet. */
export interface SiteLook {
  v: 1;
  name: string;
  from: string;
  dark: boolean;
  colors: Colours;
  fonts: { heading: FontSlot; body: FontSlot };
  /** Of buttons, in pixels; 999 for a pill. */
  radius: number;
  head?: { weight: number; upper: boolean };
  /** The paint of the site's largest band. */
  art?: Paint;
  /** Buttons are set in the headings' font. */
  btnHead?: true;
  seen?: { error: string };
  logo?: string;
}

export interface SavedLook {
  id: string;
  host: string;
  name: string;
  look: SiteLook;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    siteLooks: SavedLook[];
  }
}

export type LookOrder =
  | { action: 'read'; url: string }
  | { action: 'fromPage'; url: string; raw: Partial<PageFacts> }
  | { action: 'delete'; id: string };
export const savedLooks: Route<object, { ok: true; looks: SavedLook[] }> = route('GET', '/api/site-look');
export const changeSavedLooks: Route<LookOrder, { ok: true; looks: SavedLook[]; id?: string; saved?: SavedLook }> = route(
  'POST',
  '/api/site-look',
);

type Loose = { readonly [field: string]: unknown };
const isObject = (value: unknown): value is Loose => typeof value === 'object' && value !== null;
const fieldsOf = (value: unknown): Loose => (isObject(value) ? value : {});
const matching = (form: RegExp, value: unknown): string => (typeof value === 'string' && form.test(value) ? value : '');

const familyForm = /^[a-z\d][a-z\d ]{0,39}$/i;
const wantedForm = /^[a-z\d][\w -]{0,39}$/i;
const logoForm = /^https:\/\/[^\s"'<>]{4,400}$/i;
const imageForm = /^https:\/\/[^\s"'<>()\\]{4,400}$/i;
const gradientForm = /(?:repeating-)?(?:linear|radial|conic)-gradient\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\)/i;

/** The first gradient and the first picture of a CSS background. */
export function paintOf(value: unknown): Paint | undefined {
  const text = String(value ?? '').slice(0, 1600);
  const found = gradientForm.exec(text)?.[0] ?? '';
  const isPlain = /^[a-z\d\s()#%,./+-]{1,500}$/i.test(found) && !/url|expression|(?:var|attr|env)\(/i.test(found);
  const gradient = isPlain ? found.replace(/\s+/g, ' ') : '';
  const image = matching(imageForm, /url\(\s*["']?([^"')\s]+)/i.exec(text)?.[1]);
  return gradient || image ? { ...(gradient && { gradient }), ...(image && { image }) } : undefined;
}

function cleanArt({ gradient: given, image: address }: Loose): Paint | undefined {
  const [gradient, image] = [paintOf(given)?.gradient, matching(imageForm, address)];
  return gradient || image ? { ...(gradient && { gradient }), ...(image && { image }) } : undefined;
}

function cleanSlot(given: unknown): FontSlot {
  const slot = fieldsOf(given);
  const name = slot['source'] === 'google' ? matching(familyForm, slot['name']) : '';
  const wanted = matching(wantedForm, slot['wanted']);
  if (!name) return { name, source: 'system', ...(wanted && { wanted }) };
  return { name, source: 'google', ...(Boolean(slot['close']) && wanted && { close: true, wanted }) };
}

function cleanHead({ weight, upper }: Loose): { weight: number; upper: boolean } {
  const rounded = Math.round(Number(weight) / 100) * 100;
  return { weight: rounded >= 300 && rounded <= 900 ? rounded : 700, upper: Boolean(upper) };
}

function cleanRadius(radius: unknown): number {
  if (typeof radius !== 'number' || Number.isNaN(radius)) return 8;
  return radius >= 40 ? 999 : Math.max(0, Math.round(radius));
}

/** What may be stored, published and worn of a look; nothing without a background, a text colour and an accent. */
export function cleanLook(given: unknown): SiteLook | undefined {
  const { name, from, dark, colors, fonts, radius, head, art, btnHead, seen, seenError, logo: address } = fieldsOf(given);
  const pairs = colourRoles.map((role) => [role, hex(fieldsOf(colors)[role])]).filter(([, colour]) => colour);
  const kept = Object.fromEntries(pairs) as Colours;
  if (!kept.bg || !kept.text || !kept.accent) return undefined;
  const error = String(seenError || fieldsOf(seen)['error'] || '')
    .slice(0, 160)
    .replace(/[^\w .,:()-]/g, '');
  const [paint, logo] = [cleanArt(fieldsOf(art)), matching(logoForm, address)];
  return {
    v: 1,
    name: String(name ?? '').slice(0, 80),
    from: String(from ?? '').slice(0, 300),
    dark: Boolean(dark),
    colors: kept,
    fonts: { heading: cleanSlot(fieldsOf(fonts)['heading']), body: cleanSlot(fieldsOf(fonts)['body']) },
    radius: cleanRadius(radius),
    ...(isObject(head) && { head: cleanHead(head) }),
    ...(paint && { art: paint }),
    ...(Boolean(btnHead) && { btnHead: true }),
    ...(error && { seen: { error } }),
    ...(logo && { logo }),
  };
}
