import type { Config } from '#core/shared/config.ts';
import type { FeaturePack } from '#packs/registry/server/door.ts';
import { TABLE } from './site-model.ts';

export const ID = 'website';

/** On once it was chosen; by default where a site was built before there was a choice. */
export const isOn = ({ websitePack }: Config, sites: number): boolean => websitePack ?? sites > 0;

export const PACK: FeaturePack = {
  id: ID,
  label: 'Website',
  icon: 'monitor',
  feature: 'website',
  tagline: 'Build and publish your own site',
  description: 'Pages, a blog and forms for your business, built here and published to your own address. Adds a Website page to your menu.',
  isOn: ({ loadConfig, store }) => isOn(loadConfig(), store.count(TABLE)),
  async turnOn({ saveConfig }) {
    await saveConfig({ websitePack: true });
  },
};
