import axe from 'axe-core';
import { expect, test } from 'vitest';
import { openGallery } from '#core/page/gallery/gallery.ts';
import { on } from '#core/page/handlers.ts';
import { openLook } from '../testing.ts';

await openLook();
openGallery();

test.each(['_light', '_dark', ...Object.keys(on.PRESET_THEMES)])(
  'every word of the kit can be read in %s',
  async (name) => {
    on.switchThemePreset(name);
    const { violations } = await axe.run(document.body, { runOnly: ['color-contrast'] });
    expect(violations.flatMap(({ nodes }) => nodes.map(({ target, any }) => `${target}: ${any[0]?.message}`))).toEqual([]);
  },
  30_000,
);
