/** The pieces that a template's body can be built from. */

interface Fields {
  bar: { c1: string; c2: string };
  logo: { url: string; h: number | string };
  image: { url: string; alt: string };
  heading: { text: string; size: string; align: string };
  text: { html: string };
  details: { eyebrow: string; title: string; rows: { l: string; v: string }[]; note: string; color: string };
  button: { text: string; url: string; color: string; style: string };
  signature: object;
  divider: object;
  spacer: { h: number | string };
  footer: { text: string };
}
export type BlockKind = keyof Fields;
/** Templates are shared, so any field may be missing. */
export type Block = { [Kind in BlockKind]: { id: string; t: Kind } & Partial<Fields[Kind]> }[BlockKind];

export const blockNames: Record<BlockKind, string> = {
  bar: 'Color bar',
  logo: 'Logo',
  image: 'Image',
  heading: 'Heading',
  text: 'Text',
  details: 'Details',
  button: 'Button',
  signature: 'Signature',
  divider: 'Divider',
  spacer: 'Spacer',
  footer: 'Footer',
};

export interface Brand {
  primary: string;
  accent: string;
  logo: string;
  footer: string;
}
export const noBrand: Brand = { primary: '#9333ea', accent: '#06b6d4', logo: '', footer: '' };

/** A colour as it may stand in a style; `otherwise` for anything else. */
export function _ebHex(colour: unknown, otherwise = ''): string {
  return typeof colour === 'string' && /^#[0-9a-f]{6}$/i.test(colour) ? colour : otherwise;
}

export function newBlock<Kind extends BlockKind>(t: Kind, brand: Brand, given: Partial<Fields[Kind]> = {}): Block {
  const rows = ['When', 'Where'].map((l) => ({ l, v: '' }));
  const fresh: Fields = {
    bar: { c1: brand.primary, c2: brand.accent },
    // Mail programs show no picture that stands in the mail as data.
    logo: { url: /^https:/i.test(brand.logo) ? brand.logo : '', h: 40 },
    image: { url: '', alt: '' },
    heading: { text: 'Heading', size: 'm', align: 'left' },
    text: { html: '<p>Hello {{FirstName}},</p><p>Write here.</p>' },
    details: { eyebrow: 'Details', title: '', rows, note: '', color: brand.primary },
    button: { text: 'Open', url: '', color: brand.primary, style: 'fill' },
    signature: {},
    divider: {},
    spacer: { h: 16 },
    footer: { text: brand.footer },
  };
  const id = `b${Date.now().toString(36)}${Math.random().toString(36).slice(2, 5)}`;
  return { id, t, ...fresh[t], ...given } as Block;
}

/** What the record says that the editor was opened from. */
export interface Occasion {
  title: string;
  when: string;
  where: string;
  pageUrl: string;
  kind: string;
}

export const presetNames = {
  invite: 'Invite',
  confirm: 'On the list',
  reminder: 'Reminder',
  thanks: 'Thanks',
  letter: 'Plain letter',
  blank: 'Blank',
};
export type Preset = keyof typeof presetNames;

const words = {
  invite: ['You’re invited', 'We would be glad to see you there.', 'Save my place'],
  confirm: ['You’re on the list', 'Your place is saved. Keep this email for the details.', 'See the details'],
  reminder: ['Coming up soon', 'A short reminder, so that the day doesn’t slip past.', 'See the details'],
  thanks: ['Thank you for coming', 'It was good to have you with us. If a question stayed open, just reply to this email.', ''],
} as const;

export function presetBlocks(preset: Preset, brand: Brand, { title, when, where, pageUrl, kind }: Occasion): Block[] {
  if (preset === 'blank') return [];
  if (preset === 'letter') return [newBlock('text', brand), newBlock('signature', brand)];
  const [heading, first, action] = words[preset];
  const line = preset === 'invite' && (title || when || where) ? `${first} Everything you need is below.` : first;
  const rows = [
    { l: 'When', v: when },
    { l: 'Where', v: where },
  ];
  const logo = newBlock('logo', brand);
  return [
    newBlock('bar', brand),
    ...('url' in logo && logo.url ? [logo] : []),
    newBlock('heading', brand, { text: heading, size: 'l' }),
    newBlock('text', brand, { html: `<p>Hello {{FirstName}},</p><p>${line}</p>` }),
    ...(action
      ? [newBlock('details', brand, { eyebrow: kind || 'Details', title, rows }), newBlock('button', brand, { text: action, url: pageUrl })]
      : []),
    newBlock('signature', brand),
    ...(brand.footer ? [newBlock('footer', brand)] : []),
  ];
}

/** A whole number of pixels. */
export const pixels = (given: unknown, otherwise: number): number => Math.abs(Number.parseInt(String(given), 10)) || otherwise;

/** A block in one line. */
export function _ebSummary(block: Block): string {
  const untagged = (text = ''): string => text.replace(/<[^>]*>/g, ' ');
  switch (block.t) {
    case 'heading':
    case 'button':
      return block.text ?? '';
    case 'text':
      return untagged(block.html).replace(/\s+/g, ' ').trim().slice(0, 60);
    case 'details':
      return [block.eyebrow, block.title].filter(Boolean).join(' · ');
    case 'logo':
    case 'image':
      return block.url?.replace(/^https?:\/\//, '').slice(0, 40) || 'no picture yet';
    case 'footer':
      return untagged(block.text).slice(0, 50);
    case 'spacer':
      return `${pixels(block.h, 16)}px`;
    default:
      return '';
  }
}
