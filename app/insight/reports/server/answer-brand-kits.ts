import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { brandKits, largestLogo, logoKinds, removeBrandKit, saveBrandKit, usualKit, type BrandKitToSave } from '../shared/brand-kit.ts';

const colour = z.string().regex(/^#[0-9a-f]{6}$/i, 'A color is written as # and six digits.');
const logo = z
  .string()
  .max(Math.ceil((largestLogo * 4) / 3) + 100, 'The logo is too large: 1 MB at most.')
  .regex(
    new RegExp(`^(?:data:image/(?:${logoKinds.join('|').replace('+', '\\+')});base64,[\\w+/=]+)?$`),
    'The logo can be a PNG, JPEG, GIF, WebP or SVG picture.',
  );
const kit = z.object({
  id: z.string().optional(),
  name: z.string().trim().optional(),
  primaryColor: colour.optional(),
  accentColor: colour.optional(),
  // It goes into styles as it stands.
  fontFamily: z
    .string()
    .trim()
    .regex(/^[\w\s,'"-]*$/, 'A list of fonts holds names, quotes and commas only.')
    .optional(),
  footerText: z.string().trim().optional(),
  isDefault: z.boolean().optional(),
  logoBase64: logo.optional(),
}) as unknown as z.ZodType<BrandKitToSave>;

export const answerBrandKits: Answered[] = [
  answer(brandKits, {}, (_, { store }) => ({ ok: true, kits: store.getAll('brand') })),
  answer(saveBrandKit, { kit }, async ({ kit: { id: known, ...sent } }, { store }) => {
    const stored = known ? store.get('brand', known) : null;
    if (known && !stored) return refuse(404, 'That brand kit was deleted meanwhile.');
    const id = known || newId('Brand-');
    const others = sent.isDefault ? store.getAll('brand').filter((one) => one.isDefault && one.id !== id) : [];
    for (const other of others) await store.patch('brand', other.id, { isDefault: false });
    return {
      ok: true,
      kit: await store.put('brand', { ...usualKit, ...stored, ...sent, name: sent.name || stored?.name || 'Untitled', id }),
    };
  }),
  answer(removeBrandKit, { id: z.string() }, async ({ id }, { store }) => {
    await store.remove('brand', id);
    return { ok: true };
  }),
];
